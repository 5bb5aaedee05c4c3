/** Puts the records of a file back into both stores, about a megabyte in each transaction. */
import { idbOpen, idbRun, idbTransact, type Opening } from '../../base/indexed.ts'
import { sleep, span } from '../../base/time.ts'
import { IDB_NO_RETRY } from '../../store/index.ts'
import { BK_FRAME, BK_STORES, type StoreSpec } from './format.ts'
import { bkWalk, type OpenedHeader, type WalkVerdict } from './read.ts'
import type { AbortFlag } from './write.ts'

const BK_WRITE_TIMEOUT = 60_000
const AGAIN_MS = 250
const LOST = 'lost'

export interface RestoreWriter {
  add(store: number, key: string, value: Uint8Array): Promise<void>
  flush(): Promise<void>
  count(): Promise<void>
  close(): void
  stat(): { wrote: number; failed: number; err: string | undefined; fatal: boolean }
}

function bkWriter(): RestoreWriter {
  let queue: { store: number; key: string; value: Uint8Array }[] = []
  let queued = 0
  const stat: ReturnType<RestoreWriter['stat']> = { wrote: 0, failed: 0, err: undefined, fatal: false }
  /** Opened once, also where that failed: one connection a record would take longer than the records. */
  const opened = new Map<number, Opening>()
  const written = new Map<number, number>()
  const fail = (count: number, err: string, fatal: boolean): void => {
    stat.failed += count
    stat.err ??= err
    stat.fatal ||= fatal
  }
  /** On a full disk a browser may throw away a whole store, and what was written before is gone. */
  const lose = (id: number, count: number, err: string): void => {
    if (!count) return
    stat.wrote -= count
    written.set(id, written.get(id)! - count)
    fail(count, err, true)
  }

  async function connect(spec: StoreSpec): Promise<Opening> {
    const known = opened.get(spec.id)
    if (known) return known
    const opening = await idbOpen(spec.db(), spec.name)
    opened.set(spec.id, opening)
    if (opening.ok && opening.anew) lose(spec.id, written.get(spec.id) ?? 0, LOST)
    return opening
  }

  async function commit(spec: StoreSpec, records: typeof queue): Promise<void> {
    for (let again = false; ; again = true) {
      const opening = await connect(spec)
      if (!opening.ok) return fail(records.length, opening.err, true)
      if (stat.fatal) return fail(records.length, LOST, true)
      const put = await idbTransact(opening.db, spec.name, 'readwrite', (store) => {
        for (const { key, value } of records) store.put(value, key)
      }, { strict: true, waitMs: BK_WRITE_TIMEOUT })
      if (put.ok) {
        stat.wrote += records.length
        written.set(spec.id, (written.get(spec.id) ?? 0) + records.length)
        return undefined
      }
      const hopeless = IDB_NO_RETRY.has(put.err)
      // A megabyte that takes two minutes: that store is stuck, not slow.
      if (hopeless || again) return fail(records.length, put.err, hopeless || put.err === 'timeout')
      // A browser closes one that it held for long, and it takes nothing more.
      opening.db.close()
      opened.delete(spec.id)
      await sleep(span(AGAIN_MS))
    }
  }

  /** Only what lies there in the end has come back. */
  async function count(): Promise<void> {
    for (const { id, name, db } of BK_STORES) {
      const wrote = written.get(id) ?? 0
      if (!wrote) continue
      const held = await idbRun<number>(db(), name, 'readonly', (store, give) => {
        const request = store.count()
        request.onsuccess = () => give(request.result)
      })
      lose(id, Math.max(0, wrote - (held.ok ? held.value! : 0)), held.ok ? LOST : held.err)
    }
  }

  async function flush(): Promise<void> {
    const records = queue
    queue = []
    queued = 0
    for (const spec of BK_STORES) {
      const own = records.filter(({ store }) => store === spec.id)
      if (own.length) await commit(spec, own)
    }
  }

  return {
    async add(store, key, value) {
      if (!BK_STORES.some(({ id }) => id === store)) return fail(1, 'store', false)
      // A copy of exactly its bytes: a view would drag the whole frame into the store.
      queue.push({ store, key, value: value.slice() })
      queued += value.length
      if (queued >= BK_FRAME) await flush()
    },
    flush,
    count,
    close: () => opened.forEach((opening) => void (opening.ok && opening.db.close())),
    stat: () => ({ ...stat }),
  }
}

export interface RestoreResult extends ReturnType<RestoreWriter['stat']> {
  walk: WalkVerdict
  seen: number
  bytes: number
}

/** Wipes `key`. */
export async function bkRestore(
  file: Blob, h: OpenedHeader, key: Uint8Array,
  { abort, onProgress }: { abort?: AbortFlag; onProgress?: (bytes: number, total: number) => void } = {},
): Promise<RestoreResult> {
  const writer = bkWriter()
  const told = { seen: 0, bytes: 0, at: 0 }
  const stop: AbortFlag = {
    get on() {
      return !!abort?.on || writer.stat().fatal
    },
  }
  try {
    const walk = await bkWalk(file, h, key, async (store, name, value) => {
      if (writer.stat().fatal) return
      told.seen++
      told.bytes += value.length
      await writer.add(store, name, value)
      if (told.bytes - told.at < BK_FRAME) return
      told.at = told.bytes
      onProgress?.(told.bytes, h.j.bytes || 0)
    }, { abort: stop })
    await writer.flush()
    await writer.count()
    return { walk, ...writer.stat(), seen: told.seen, bytes: told.bytes }
  } finally {
    writer.close()
  }
}

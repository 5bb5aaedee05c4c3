/**
 * Both sealed stores as the payloads of frames. Whether it only measures or writes, the same records give the same frames:
 * that is why the header can say how long the file will be.
 */
import { enc } from '../../base/bytes.ts'
import { idbOpen, idbTransact, storedBytes } from '../../base/indexed.ts'
import { BK_FRAME, BK_FRAME_MAX, BK_REC_HDR, BK_SEAL, BK_STORES, DATA, type Layout, type StoreSpec } from './format.ts'

/** A batch is bounded by its bytes too: a file that was kept whole can be one record of 32 MB. */
const BK_BATCH = 48
const BK_BATCH_BYTES = 2_097_152
const BK_READ_TIMEOUT = 60_000
const KEY_MAX = 65_535

type Pair = [key: IDBValidKey, value: unknown]
export interface Walked {
  /** False: the store gave no answer, which never means that it is empty. */
  ok: boolean
  n: number
  last: IDBValidKey | null
  stopped?: boolean
}

/** Every record of a store in the order of its keys, up to and with `last`. `visit` is awaited, and ends the walk with false. */
export async function bkEachRecord(
  spec: StoreSpec, last: IDBValidKey | undefined, visit: (batch: Pair[]) => Promise<boolean>,
): Promise<Walked> {
  const walked: Walked = { ok: false, n: 0, last: null }
  const opened = await idbOpen(spec.db(), spec.name)
  if (!opened.ok) return walked
  const { db } = opened
  try {
    for (;;) {
      const from = walked.last
      if (from !== null && from === last) return { ...walked, ok: true }
      const batch = await readBatch(db, spec.name, rangeFrom(from, last))
      if (!batch) return walked
      if (!batch.pairs.length) return { ...walked, ok: true }
      walked.last = batch.pairs.at(-1)![0]
      walked.n += batch.pairs.length
      if (!(await visit(batch.pairs))) return { ...walked, ok: true, stopped: true }
      if (batch.end) return { ...walked, ok: true }
    }
  } finally {
    db.close()
  }
}

function rangeFrom(from: IDBValidKey | null, last: IDBValidKey | undefined): IDBKeyRange | null {
  if (from === null) return last === undefined ? null : IDBKeyRange.upperBound(last)
  return last === undefined ? IDBKeyRange.lowerBound(from, true) : IDBKeyRange.bound(from, last, true, false)
}

/**
 * One short transaction, closed before anybody seals or writes. Files are asked for by their keys: Firefox reads dozens of records
 * ahead of a cursor, and would do so for every two megabytes. Thousands of small messages come faster by the cursor.
 */
async function readBatch(db: IDBDatabase, store: StoreSpec['name'], range: IDBKeyRange | null): Promise<{ pairs: Pair[]; end: boolean } | undefined> {
  const read = await idbTransact<{ pairs: Pair[]; end: boolean }>(db, store, 'readonly', (records, give) => {
    const pairs: Pair[] = []
    let bytes = 0
    const take = (key: IDBValidKey, value: unknown, next: () => void): void => {
      pairs.push([key, value])
      bytes += value instanceof Blob ? value.size : bkBytes(value)?.length ?? 0
      if (pairs.length >= BK_BATCH || bytes >= BK_BATCH_BYTES) give({ pairs, end: false })
      else next()
    }
    if (store === 'files') {
      const keys = records.getAllKeys(range, BK_BATCH)
      const next = (): void => {
        const key = keys.result[pairs.length]
        if (key === undefined) return give({ pairs, end: true })
        const record = records.get(key)
        record.onsuccess = () => take(key, record.result, next)
      }
      keys.onsuccess = next
      return
    }
    const request = records.openCursor(range)
    request.onsuccess = () => {
      const cursor = request.result
      if (cursor) take(cursor.key, cursor.value, () => cursor.continue())
      else give({ pairs, end: true })
    }
  }, { waitMs: BK_READ_TIMEOUT })
  return read.ok ? read.value : undefined
}

/** The stored bytes without a copy; older versions stored plain buffers. */
export function bkBytes(value: unknown): Uint8Array | null {
  if (value instanceof Uint8Array) return value
  return value instanceof ArrayBuffer ? new Uint8Array(value) : null
}

export interface PackStats extends Layout {
  keyBytes: number
  /** Records that no frame can hold. */
  skipped: number
  /** False: a store did not answer. */
  ok: boolean
  /** The last key of each store; null where it was empty. What is written later than the measuring stays out. */
  pins: Partial<Record<StoreSpec['name'], IDBValidKey | null>>
  /** The last key of each row within a store. */
  ends: Map<string, string>
  stopped: boolean
}

/**
 * Names that only grow: files by the time at which they were stored, the older messages of a chat by their number. Most of what comes
 * during a copy stands at the end of such a row.
 */
const ROWS: Record<StoreSpec['name'], RegExp> = { files: /^[fk](?=[0-9a-z]{8})/, arch: /^.+\/(?=\d{12}$)/ }
function rowOf(store: StoreSpec['name'], key: string): string | undefined {
  const row = ROWS[store].exec(key)
  return row ? `${store} ${row[0]}` : undefined
}

export interface Packing {
  /** Up to here; without it all there is. */
  measured?: Pick<PackStats, 'pins' | 'ends'>
  /** A finished payload, valid until this settles; false ends the pass. Without it nothing is copied. */
  sink?: (payload: Uint8Array, records: number) => Promise<boolean>
  /** After every batch; false ends the pass. */
  prog?: (stats: PackStats) => boolean
}

export async function bkPack({ measured, sink, prog }: Packing = {}): Promise<PackStats> {
  const stats: PackStats = {
    frames: 0, records: 0, payloadBytes: 0, valBytes: 0, keyBytes: 0, skipped: 0, ok: true, pins: {}, ends: new Map(), stopped: false,
  }
  const frame = sink && new Uint8Array(BK_FRAME)
  if (frame) frame[0] = DATA
  let at = 1
  let records = 0

  const hand = async (payload: Uint8Array | undefined, length: number, count: number): Promise<boolean> => {
    stats.frames++
    stats.payloadBytes += length
    stats.records += count
    return !sink || sink(payload!, count)
  }
  const flush = async (): Promise<boolean> => {
    if (at === 1) return true
    const [length, count] = [at, records]
    at = 1
    records = 0
    return hand(frame?.subarray(0, length), length, count)
  }
  /** No message of this copy names it, and the stated length has room for what does. */
  const cameLater = (store: StoreSpec['name'], key: string): boolean => {
    const row = rowOf(store, key)
    if (row === undefined) return false
    if (measured && key > (measured.ends.get(row) ?? '')) return true
    stats.ends.set(row, key)
    return false
  }
  const add = async (store: number, key: Uint8Array, value: Uint8Array): Promise<boolean> => {
    const need = BK_REC_HDR + key.length + value.length
    if (at > 1 && at + need > BK_FRAME && !(await flush())) return false
    stats.valBytes += value.length
    stats.keyBytes += key.length
    if (1 + need > BK_FRAME) {
      // A frame of its own.
      const payload = sink && new Uint8Array(1 + need)
      if (payload) {
        payload[0] = DATA
        writeRecord(payload, 1, store, key, value)
      }
      return hand(payload, 1 + need, 1)
    }
    if (frame) writeRecord(frame, at, store, key, value)
    at += need
    records++
    return true
  }

  for (const spec of BK_STORES) {
    const pin = measured?.pins[spec.name]
    if (measured && (pin === null || pin === undefined)) {
      stats.pins[spec.name] = null
      continue
    }
    const walked = await bkEachRecord(spec, pin ?? undefined, async (batch) => {
      for (const [name, stored] of batch) {
        if (typeof name === 'string' && cameLater(spec.name, name)) continue
        const key = typeof name === 'string' ? enc(name) : null
        const value = bkBytes(stored instanceof Blob ? await storedBytes(stored) : stored)
        const fits = key && value && key.length <= KEY_MAX && 1 + BK_REC_HDR + key.length + value.length + BK_SEAL <= BK_FRAME_MAX
        if (!fits) stats.skipped++
        else if (!(await add(spec.id, key, value))) return false
      }
      return prog?.({ ...stats, records: stats.records + records }) ?? true
    })
    stats.pins[spec.name] = walked.last
    if (!walked.ok) stats.ok = false
    if (walked.stopped) {
      stats.stopped = true
      return stats
    }
  }
  if (!(await flush())) stats.stopped = true
  return stats
}

/** The whole layout, without a copy of anything. */
export const bkManifest = (prog?: Packing['prog']): Promise<PackStats> => bkPack(prog ? { prog } : {})

function writeRecord(into: Uint8Array, at: number, store: number, key: Uint8Array, value: Uint8Array): void {
  const fields = new DataView(into.buffer, into.byteOffset + at)
  fields.setUint8(0, store)
  fields.setUint16(1, key.length, true)
  into.set(key, at + 3)
  fields.setUint32(3 + key.length, value.length, true)
  into.set(value, at + BK_REC_HDR + key.length)
}

/**
 * Opening what arrives. Each piece goes sealed into the file store at once, so that a download lives through restarts; when
 * all are there the file is put together, one part in memory at a time, and held to the hash that its sender took.
 */
import { gConcat, hex, NOTHING, unhex, wipeBytes } from '../../base/bytes.ts'
import {
  BLOB_CHUNK, deletePrefix, DISK_FULL, finalizeChunked, idbDelFile, idbGetFile, idbKeysPrefix, isChunkedId, loadAll, loadFileBytes, putSealed,
  storeChunks, type PutOptions,
} from '../../store/index.ts'
import { file2_box_chunks, file2_chunk_data, File2Hash, File2In } from '../../core/index.ts'
import { F2_SEEN, LIST, type READ } from './marks.ts'

/** Version of a stored piece: then the day of its envelope, then the data. */
const F2_XFER = 2
const HEAD = 3
const ID = 16
const PLACE = 18
const BATCH = 16

interface Fetch {
  inn: File2In
  n: number
  have: Set<number>
  /** By mailbox: what is of no further use, as hex. */
  taken: Set<string>[]
  writing: Map<number, Promise<boolean>>
  noting: Map<number, Promise<void>>
}
const fetches = new Map<string, Fetch>()

const prefixOf = (fid: string): string => `xfer:${fid}:`
const pieceKey = (fid: string, i: number): string => prefixOf(fid) + i
const takenKey = (fid: string, b: number): string => `${prefixOf(fid)}x${b}`

export interface Progress {
  n: number
  have: number
  boxes: BoxProgress[]
}
export interface BoxProgress {
  id: string
  /** Pieces that still lack. */
  lacks: number
  size: number
  /** Envelopes that need not be asked for again. */
  taken: string[]
}

/** Takes up what is stored. "wait": the store gave no answer, and nothing is concluded. */
export async function openFetch(fm: string): Promise<Progress | 'bad' | 'wait'> {
  let inn: File2In
  try {
    inn = new File2In(unhex(fm))
  } catch {
    return 'bad'
  }
  const fid = inn.fid()
  const keys = await idbKeysPrefix(prefixOf(fid))
  if (!keys) {
    inn.free()
    return 'wait'
  }
  const n = inn.n()
  const have = new Set<number>()
  for (const key of keys) {
    const index = /^\d+$/.test(key.slice(prefixOf(fid).length)) ? Number(key.slice(prefixOf(fid).length)) : -1
    if (index >= 0 && index < n) have.add(index)
  }
  const taken = Array.from({ length: inn.boxes() }, () => new Set<string>())
  closeFetch(fid)
  const fetch: Fetch = { inn, n, have, taken, writing: new Map(), noting: new Map() }
  fetches.set(fid, fetch)
  for (const [b, ids] of taken.entries()) {
    // Without any piece stored the list is worth nothing: every envelope is wanted again.
    if (lacksOf(fetch, b) === sizeOf(fetch, b) || !keys.includes(takenKey(fid, b))) continue
    const stored = (await loadFileBytes(takenKey(fid, b))) ?? NOTHING
    for (let at = 0; at + ID <= stored.length && ids.size < F2_SEEN; at += ID) ids.add(hex(stored.subarray(at, at + ID)))
  }
  return progressOf(fetch)
}

export function closeFetch(fid: string): void {
  fetches.get(fid)?.inn.free()
  fetches.delete(fid)
}

const first = (b: number): number => b * file2_box_chunks()
const sizeOf = ({ n }: Fetch, b: number): number => Math.min(n, first(b + 1)) - first(b)
function lacksOf(fetch: Fetch, b: number): number {
  let lacks = 0
  for (let i = first(b); i < first(b) + sizeOf(fetch, b); i++) if (!fetch.have.has(i)) lacks++
  return lacks
}

function progressOf(fetch: Fetch): Progress {
  return {
    n: fetch.n, have: fetch.have.size,
    boxes: fetch.taken.map((ids, b) => ({
      id: hex(fetch.inn.mailbox(b)), lacks: lacksOf(fetch, b), size: sizeOf(fetch, b), taken: [...ids],
    })),
  }
}

// ── Reading a mailbox ────────────────────────────────────────────────────────────────────────────────────────────

export interface Question {
  fid: string
  b: number
  mode: typeof READ | typeof LIST
  /** 18 bytes: what lies behind this place. */
  after: Uint8Array
}

export function readRequest({ fid, b, mode, after }: Question, relay: Uint8Array): Uint8Array {
  return fetches.get(fid)!.inn.request(b, relay, mode, after)
}

export interface Taken {
  served: boolean
  more: boolean
  next: Uint8Array
  /** Of a list: every place the relay named. */
  places: Uint8Array
  /** Of a reading: envelopes that need not be asked for again. */
  ids: string[]
  /** Pieces that were new, and what the mailbox still lacks. */
  fresh: number
  lacks: number
  have: number
  /** A piece found no room on this device. */
  full?: boolean
}

/** Checks the whole answer against its question, and stores what was in it. Nothing for what no honest relay answers. */
export async function takeAnswer({ fid, b, mode, after }: Question, reply: Uint8Array): Promise<Taken | null> {
  const fetch = fetches.get(fid)
  if (!fetch) return null
  let answer
  try {
    answer = fetch.inn.answer(b, reply, mode, after)
  } catch {
    return null
  }
  const places = answer.places()
  const taken: Taken = {
    served: answer.served, more: answer.more, next: answer.next(), places: mode === LIST ? places : NOTHING, ids: [], fresh: 0,
    lacks: 0, have: 0,
  }
  const envelopes = Array.from({ length: answer.len }, (_, i) => answer.raw(i))
  answer.free()
  for (const [i, envelope] of envelopes.entries()) {
    const place = places.subarray(i * PLACE, (i + 1) * PLACE)
    const id = hex(place.subarray(2))
    if (!envelope || fetch.taken[b]!.has(id)) continue
    const outcome = await takeEnvelope(fetch, fid, b, envelope, place.subarray(0, 2))
    if (outcome === 'stored') taken.fresh++
    if (outcome === 'full') taken.full = true
    // Only what is of no further use: an envelope whose piece could not be written is asked for again.
    if (outcome === 'full' || outcome === 'failed') continue
    if (fetch.taken[b]!.size < F2_SEEN) fetch.taken[b]!.add(id)
    taken.ids.push(id)
  }
  if (taken.ids.length) void noteTaken(fetch, fid, b)
  return { ...taken, lacks: lacksOf(fetch, b), have: fetch.have.size }
}

async function takeEnvelope(
  fetch: Fetch, fid: string, b: number, envelope: Uint8Array, day: Uint8Array,
): Promise<'stored' | 'useless' | 'failed' | 'full'> {
  let index: number
  let data: Uint8Array
  try {
    const chunk = fetch.inn.open(envelope)
    index = chunk.index()
    data = chunk.data()
    chunk.free()
  } catch {
    return 'useless'
  }
  const ours = Number.isInteger(index) && index >= first(b) && index < first(b) + sizeOf(fetch, b)
  if (!ours || data.length > file2_chunk_data() || fetch.have.has(index)) return 'useless'
  const other = fetch.writing.get(index)
  if (other) return (await other) ? 'useless' : 'failed'
  const options: PutOptions = { tries: 2, passing: true }
  const writing = putSealed(pieceKey(fid, index), gConcat(Uint8Array.of(F2_XFER), day, data), options)
  fetch.writing.set(index, writing)
  const written = await writing
  fetch.writing.delete(index)
  if (!written) return options.err === DISK_FULL ? 'full' : 'failed'
  fetch.have.add(index)
  return 'stored'
}

/** One small record a mailbox, written again until nothing came during the writing: a restart then reads only what lacks. */
function noteTaken(fetch: Fetch, fid: string, b: number): Promise<void> {
  let noting = fetch.noting.get(b)
  if (!noting) {
    const ids = fetch.taken[b]!
    noting = (async () => {
      for (let count = -1; count !== ids.size;) {
        count = ids.size
        await putSealed(takenKey(fid, b), unhex([...ids].join('')), { tries: 2, passing: true })
      }
      fetch.noting.delete(b)
    })()
    fetch.noting.set(b, noting)
  }
  return noting
}

/** What was noted is stored before anything is concluded from it. */
export async function settleFetch(fid: string): Promise<void> {
  await Promise.all(fetches.get(fid)?.noting.values() ?? [])
}

// ── Putting the file together ────────────────────────────────────────────────────────────────────────────────────

/** `days`: the newest envelope of each mailbox, by which its erase finds the relays that hold it. */
export type Assembled = { kind: 'whole'; chunks: number; days: number[] } | { kind: 'damaged' | 'short' | 'full' | 'wait'; have: number }

export async function assemble(fid: string, lid: string, mime: string, size: number): Promise<Assembled> {
  const fetch = fetches.get(fid)
  if (!fetch) return { kind: 'wait', have: 0 }
  const end = async (kind: 'damaged' | 'short' | 'full' | 'wait'): Promise<Assembled> => {
    await idbDelFile(lid)
    return { kind, have: fetch.have.size }
  }
  const hash = new File2Hash()
  let finished = false
  try {
    const days = fetch.taken.map(() => 0)
    const copy = new Copy(lid, mime, size)
    for (let from = 0; from < fetch.n; from += BATCH) {
      const count = Math.min(BATCH, fetch.n - from)
      const records = await loadAll(Array.from({ length: count }, (_, at) => pieceKey(fid, from + at)))
      const bad = records.flatMap((record, at) => (!record || record.length < HEAD || record[0] !== F2_XFER ? [from + at] : []))
      if (bad.length) {
        const outcomes = await Promise.all(bad.map((index) => dropPiece(fetch, fid, index, records[index - from])))
        return await end(outcomes.includes('short') ? 'short' : 'wait')
      }
      for (const [at, stored] of records.entries()) {
        const record = stored!
        const b = Math.floor((from + at) / file2_box_chunks())
        days[b] = Math.max(days[b]!, record[1]! * 256 + record[2]!)
        const data = record.subarray(HEAD)
        if (copy.length + data.length > size) return await end('damaged')
        hash.update(data)
        copy.add(data)
      }
      if (!(await copy.write())) return await end(copy.full ? 'full' : 'wait')
    }
    finished = true
    const whole = copy.length === size && hex(hash.finish()) === hex(fetch.inn.hash())
    if (!whole) return await end('damaged')
    if (!(await copy.finish())) return await end(copy.full ? 'full' : 'wait')
    return { kind: 'whole', chunks: copy.chunks, days }
  } finally {
    if (!finished) hash.free()
  }
}

/**
 * A piece that is gone, of another build, or sealed under a key that was never saved comes again; one that the store keeps to
 * itself is still there.
 */
async function dropPiece(fetch: Fetch, fid: string, index: number, record: Uint8Array | null | undefined): Promise<'short' | 'wait'> {
  if (!record && !(await idbGetFile(pieceKey(fid, index)))) {
    const keys = await idbKeysPrefix(pieceKey(fid, index))
    if (!keys || keys.includes(pieceKey(fid, index))) return 'wait'
  }
  const b = Math.floor(index / file2_box_chunks())
  await Promise.all([idbDelFile(pieceKey(fid, index)), idbDelFile(takenKey(fid, b))])
  fetch.have.delete(index)
  fetch.taken[b]!.clear()
  return 'short'
}

/** The local copy while it grows: whole for a small file, else in parts of the store's own size. */
class Copy {
  length = 0
  chunks = 0
  full = false
  #waiting: Uint8Array[] = []

  constructor(private readonly id: string, private readonly mime: string, private readonly size: number) {}

  add(data: Uint8Array): void {
    this.#waiting.push(data)
    this.length += data.length
  }

  /** Stores the parts that are complete. */
  async write(last = false): Promise<boolean> {
    if (!isChunkedId(this.id)) return true
    const joined = gConcat(...this.#waiting)
    const parts: Uint8Array[] = []
    let at = 0
    for (; at + BLOB_CHUNK <= joined.length; at += BLOB_CHUNK) parts.push(joined.subarray(at, at + BLOB_CHUNK))
    if (last && at < joined.length) {
      parts.push(joined.subarray(at))
      at = joined.length
    }
    this.#waiting = [joined.subarray(at)]
    if (!parts.length) return true
    const first = this.chunks
    this.chunks += parts.length
    return this.#put((options) => storeChunks(this.id, first, parts, options))
  }

  /** On the disk itself: the relays' copy goes soon after. */
  async finish(): Promise<boolean> {
    if (!isChunkedId(this.id)) {
      const whole = gConcat(...this.#waiting)
      return this.#put((options) => putSealed(this.id, whole, Object.assign(options, { strict: true })))
    }
    return (await this.write(true))
      && this.#put((options) => finalizeChunked(this.id, this.chunks, this.mime, this.size, options))
  }

  async #put(write: (options: PutOptions) => Promise<boolean>): Promise<boolean> {
    const options: PutOptions = {}
    const written = await write(options)
    this.full = options.err === DISK_FULL
    return written
  }
}

/** What the download left in the store. */
export const forgetFetch = async (fid: string): Promise<void> => {
  await settleFetch(fid)
  closeFetch(fid)
  await deletePrefix(prefixOf(fid))
}

/** One for each mailbox; none for a group's file, which its sender erases. The caller wipes the places. */
export function erasesFor(fid: string): { mailbox: Uint8Array; place: Uint8Array }[] {
  const { inn, taken } = fetches.get(fid)!
  return taken.flatMap((_, b) => {
    const place = inn.erase(b)
    if (place.length === 32) return [{ mailbox: inn.mailbox(b), place }]
    wipeBytes(place)
    return [{ mailbox: inn.mailbox(b), place: NOTHING }]
  })
}

/**
 * Fetches a file from the channel that was made for it. Any relay may serve any piece: each proves its place by itself, and
 * their number and length prove the whole.
 */
import { unhex } from '../../base/bytes.ts'
import { now, sleep } from '../../base/time.ts'
import { feed_blob_chunk_size, feed_item_index, feed_open_blob_chunk, req_fetch_feed, resp_error, resp_feed_items } from '../../core/index.ts'
import { orderedRelays, type RelayEntry } from '../../net/index.ts'
import type { Message } from '../../state/types.ts'
import { activeDownloads, finalizeChunked, idbDelFile, newChunkedId, storeChunk } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { fileMoved } from '../records.ts'
import { readLocator, type Place } from './locator.ts'

const FLYING = 3
/** So long relays that are out of reach, or busy, may come back. */
const STALL_MS = 10_000
const RETRY_MS = 1000

/** Nobody who answered has it; it is not what its sender sent; or it may work another time. */
type Failure = 'missing' | 'damaged' | 'later'

export async function fetchStream(m: Message, isWanted: () => boolean): Promise<boolean> {
  const place = readLocator(m.loc, m.file?.size)
  const id = newChunkedId()
  const why = place ? await fetchInto(id, place, m, isWanted) : 'damaged'
  if (!why) {
    Object.assign(m.file!, { id, chunks: place!.count })
    activeDownloads.delete(id)
    // An own file can be lost here once more.
    if (m.who !== 'me') delete m.loc
    delete m.dlFail
    save('xfer')
    return true
  }
  await idbDelFile(id)
  if (why === 'missing') m.dlGone = true
  if (why === 'damaged') m.f2bad = 1
  m.dlFail = Number(m.dlFail ?? 0) + 1
  return false
}

async function fetchInto(id: string, place: Place, m: Message, isWanted: () => boolean): Promise<Failure | undefined> {
  const { count, size } = place
  activeDownloads.set(id, count)
  let [next, done, length] = [0, 0, 0]
  let why: Failure | undefined
  const line = async (): Promise<void> => {
    while (next < count && !why) {
      const at = next++
      const piece = await pieceAt(place, at, () => !why && isWanted())
      if (typeof piece === 'string') why ??= piece
      else if ((length += piece.length) > size) why = 'damaged'
      else if (!(await storeChunk(id, at, piece))) why = 'later'
      if (why) return
      m.dlProg = Math.round((100 * ++done) / count)
      fileMoved.emit(m)
    }
  }
  await Promise.all(Array.from({ length: FLYING }, line))
  if (why) return why
  if (length !== size) return 'damaged'
  return (await finalizeChunked(id, count, m.file!.mime, size)) ? undefined : 'later'
}

async function pieceAt(place: Place, at: number, isWanted: () => boolean): Promise<Uint8Array | Failure> {
  for (const since = now(); isWanted(); await sleep(RETRY_MS)) {
    const relays = orderedRelays().filter((relay) => relay.anonCh.ready())
    const failures = new Set<Failure>(relays.length ? [] : ['later'])
    for (const relay of relays) {
      const piece = await askFor(relay, place, at)
      if (typeof piece !== 'string') return piece
      failures.add(piece)
    }
    if (!failures.has('later')) return failures.has('damaged') ? 'damaged' : 'missing'
    if (now() - since > STALL_MS) return 'later'
  }
  return 'later'
}

async function askFor(relay: RelayEntry, { id, pub, key, start }: Place, at: number): Promise<Uint8Array | Failure> {
  const item = await relay.anonCh.rpc(req_fetch_feed(unhex(id), start + at, 1)).then(firstItem).catch(() => undefined)
  // "Busy" is no "does not have it".
  if (item === undefined) return 'later'
  try {
    if (!item || feed_item_index(item) !== start + at) return 'missing'
    const piece = feed_open_blob_chunk(unhex(pub), unhex(key), item)
    return piece.length > feed_blob_chunk_size() ? 'damaged' : piece
  } catch {
    return 'damaged'
  }
}

function firstItem(reply: Uint8Array): Uint8Array | null | undefined {
  if (resp_error(reply)) return undefined
  const page = resp_feed_items(reply)
  try {
    return page.get(0) ?? null
  } finally {
    page.free()
  }
}

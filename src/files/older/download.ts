/**
 * Fetches a file from the channel that was made for it. Any relay may serve any piece: each proves its place by itself, and
 * their number and length prove the whole.
 */
import { unhex } from '../../base/bytes.ts'
import { feed_blob_chunk_size, feed_item_index, feed_open_blob_chunk, req_fetch_feed, resp_error, resp_feed_items } from '../../core/index.ts'
import type { RelayEntry } from '../../net/index.ts'
import type { Message } from '../../state/types.ts'
import { activeDownloads, finalizeChunked, idbDelFile, newChunkedId, storeChunk } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { fileMoved } from '../records.ts'
import { fetchPieces, type Missing } from '../spread.ts'
import { readLocator, type Place } from './locator.ts'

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

async function fetchInto(id: string, place: Place, m: Message, goesOn: () => boolean): Promise<Missing | undefined> {
  const { count, size } = place
  activeDownloads.set(id, count)
  let [done, length] = [0, 0]
  const why = await fetchPieces({
    name: `${place.id} ${place.start}`,
    count,
    goesOn,
    ask: (relay, at) => askFor(relay, place, at),
    async take(at, piece) {
      if ((length += piece.length) > size) return 'damaged'
      if (!(await storeChunk(id, at, piece))) return 'later'
      m.dlProg = Math.round((100 * ++done) / count)
      fileMoved.emit(m)
      return undefined
    },
  })
  if (why) return why
  if (length !== size) return 'damaged'
  return (await finalizeChunked(id, count, m.file!.mime, size)) ? undefined : 'later'
}

async function askFor(relay: RelayEntry, { id, pub, key, start }: Place, at: number): Promise<Uint8Array | Missing> {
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

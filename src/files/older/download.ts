/**
 * Fetches a file from the channel that was made for it. Any relay may serve any piece: each proves its place by itself, and
 * their number and length prove the whole.
 */
import { unhex } from '../../base/bytes.ts'
import { feed_open_blob_chunk } from '../../core/index.ts'
import type { Message } from '../../state/types.ts'
import { activeDownloads, finalizeChunked, idbDelFile, newChunkedId, storeChunk } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { ptxFetch } from '../spread/fetch.ts'
import type { Verdict } from '../spread/job.ts'
import { readLocator, type Place } from './locator.ts'

/** `goesOn` hears how many pieces of how many are here, and ends it by false. */
export async function fetchStream(m: Message, goesOn: (have: number, of: number) => boolean): Promise<Verdict> {
  const place = readLocator(m.loc, m.file?.size)
  const id = newChunkedId()
  const verdict = place ? await fetchInto(id, place, m, goesOn) : 'bad'
  if (verdict === 'ok') {
    Object.assign(m.file!, { id, chunks: place!.count })
    activeDownloads.delete(id)
    // An own file can be lost here once more.
    if (m.who !== 'me') delete m.loc
    save('xfer')
  } else await idbDelFile(id)
  return verdict
}

async function fetchInto(id: string, place: Place, m: Message, goesOn: (have: number, of: number) => boolean): Promise<Verdict> {
  const { count, size, start } = place
  const [pub, key] = [unhex(place.pub), unhex(place.key)]
  activeDownloads.set(id, count)
  let done = 0
  const { v, bytes } = await ptxFetch({
    feed: place.id, start, count, max: size,
    open: (item) => feed_open_blob_chunk(pub, key, item),
    async store(at, piece) {
      return goesOn(done, count) && (await storeChunk(id, at, piece)) && goesOn(++done, count)
    },
  })
  if (v !== 'ok') return v
  if (bytes !== size) return 'bad'
  return (await finalizeChunked(id, count, m.file!.mime, size)) ? 'ok' : 'store'
}

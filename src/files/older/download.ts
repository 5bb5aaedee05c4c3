/**
 * Fetches a file from the channel that was made for it. Any relay may serve any piece: each proves its place by itself, and
 * their number and length prove the whole.
 */
import { unhex } from '../../base/bytes.ts'
import { feed_open_blob_chunk } from '../../core/index.ts'
import type { Message } from '../../state/types.ts'
import { activeDownloads, finalizeChunked, idbDelFile, newChunkedId, storeChunk } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { fileMoved } from '../records.ts'
import { ptxFetch } from '../spread/fetch.ts'
import type { Verdict } from '../spread/job.ts'
import { readLocator, type Place } from './locator.ts'

export async function fetchStream(m: Message, isWanted: () => boolean): Promise<boolean> {
  const place = readLocator(m.loc, m.file?.size)
  const id = newChunkedId()
  const verdict = place ? await fetchInto(id, place, m, isWanted) : 'bad'
  if (verdict === 'ok') {
    Object.assign(m.file!, { id, chunks: place!.count })
    activeDownloads.delete(id)
    // An own file can be lost here once more.
    if (m.who !== 'me') delete m.loc
    delete m.dlFail
    save('xfer')
    return true
  }
  await idbDelFile(id)
  if (verdict === 'gone') m.dlGone = true
  if (verdict === 'bad' || verdict === 'big') m.f2bad = 1
  m.dlFail = Number(m.dlFail ?? 0) + 1
  return false
}

async function fetchInto(id: string, place: Place, m: Message, goesOn: () => boolean): Promise<Verdict> {
  const { count, size, start } = place
  const [pub, key] = [unhex(place.pub), unhex(place.key)]
  activeDownloads.set(id, count)
  let done = 0
  const { v, bytes } = await ptxFetch({
    feed: place.id, start, count, max: size,
    open: (item) => feed_open_blob_chunk(pub, key, item),
    async store(at, piece) {
      if (!goesOn() || !(await storeChunk(id, at, piece))) return false
      m.dlProg = Math.round((100 * ++done) / count)
      fileMoved.emit(m)
      return true
    },
  })
  if (v !== 'ok') return v
  if (bytes !== size) return 'bad'
  return (await finalizeChunked(id, count, m.file!.mime, size)) ? 'ok' : 'store'
}

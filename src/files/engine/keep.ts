/** The local copy of a file that leaves: the upload reads from it, so that neither a restart nor a change on disk matters. */
import { messageOf } from '../../base/errors.ts'
import { BLOB_CHUNK, finalizeChunked, isChunkedId, putSealed, storeChunks, type PutOptions } from '../../store/index.ts'
import { File2Hash } from '../../core/index.ts'

/** Pieces in memory at once, read and stored in one step. */
const BATCH = 16

export type Kept = { hash: Uint8Array; chunks: number } | { err: string }

/** Stores and hashes in one pass. `err` is the store's word, "unreadable" for a file that changed or went meanwhile. */
export async function keepFile(bytes: Blob, id: string, mime: string): Promise<Kept> {
  const hash = new File2Hash()
  let finished = false
  const options: PutOptions = {}
  try {
    let chunks = 0
    if (isChunkedId(id)) {
      const step = BATCH * BLOB_CHUNK
      for (let from = 0; from < bytes.size; from += step) {
        const part = await read(bytes.slice(from, from + step))
        hash.update(part)
        const pieces = cut(part)
        if (!(await storeChunks(id, chunks, pieces, options))) return { err: options.err ?? 'store' }
        chunks += pieces.length
      }
      // The record that names it waits for the disk, so this does: else a power cut leaves the name alone.
      if (!(await finalizeChunked(id, chunks, mime, bytes.size, options))) return { err: options.err ?? 'store' }
    } else {
      const whole = await read(bytes)
      hash.update(whole)
      if (!(await putSealed(id, whole, Object.assign(options, { strict: true })))) return { err: options.err ?? 'store' }
    }
    finished = true
    return { hash: hash.finish(), chunks }
  } catch (error) {
    console.warn('Zelna: a file could not be read:', messageOf(error))
    return { err: 'unreadable' }
  } finally {
    if (!finished) hash.free()
  }
}

const read = async (part: Blob): Promise<Uint8Array> => new Uint8Array(await part.arrayBuffer())

function cut(part: Uint8Array): Uint8Array[] {
  const pieces: Uint8Array[] = []
  for (let at = 0; at < part.length; at += BLOB_CHUNK) pieces.push(part.subarray(at, at + BLOB_CHUNK))
  return pieces
}

/**
 * A file in a channel made for it alone: the older way, for peers without mailboxes for files. Its items are those of channel
 * media; only the bounds are wider.
 */
import { feed_blob_chunk_size, sealBlob, type FeedBlobRef, type FeedBlobResult } from './feeds.ts'
import { result, type CoreResult } from './objects.ts'

const FILE_MAX = 640 * 2 ** 20
const MAX_CHUNKS = Math.ceil(FILE_MAX / feed_blob_chunk_size())
/** A file sealed in one call lies in memory twice. */
const WHOLE_MAX = 8 * 2 ** 20

export const file_media_max = (): number => FILE_MAX
export const file_max_blob_chunks = (): number => MAX_CHUNKS

export function file_blob_seal(secret: Uint8Array, blob_key: Uint8Array, data: Uint8Array, _now_ms?: number): FeedBlobResult {
  if (data.length > WHOLE_MAX) throw new RangeError('core: too much to seal in one call')
  return sealBlob(secret, blob_key, data)
}

export interface FileChunkResult extends CoreResult {
  /** For the next chunk. */
  readonly secret: Uint8Array
  readonly request: Uint8Array
  readonly index: number
}

export function file_blob_seal_chunk(secret: Uint8Array, blob_key: Uint8Array, chunk: Uint8Array): FileChunkResult {
  if (chunk.length > feed_blob_chunk_size()) throw new RangeError('core: more than one chunk')
  const sealed = sealBlob(secret, blob_key, chunk)
  try {
    return result<FileChunkResult>('FileChunkResult', { secret: sealed.secret, request: sealed.request(0)!, index: sealed.start })
  } finally {
    sealed.free()
  }
}

/** Bounds the number of chunks only: whether it fits the size is for the caller to ask. */
export function file_blob_ref_parse(ref: string): FeedBlobRef {
  const [start, count, size] = (/^\d{1,16}:\d{1,9}:\d{1,16}$/.test(ref) ? ref.split(':') : []).map(Number)
  if (!count || count > MAX_CHUNKS || !Number.isSafeInteger(start! + count) || !Number.isSafeInteger(size)) {
    throw new Error('core: not the place of a file')
  }
  return result<FeedBlobRef>('FeedBlobRef', { start: start!, count, size: size! })
}

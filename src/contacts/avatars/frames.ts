/** The two frames of the exchange. Whatever the picture, it travels as four pieces of one size: their length tells nothing. */
import { gConcat, hex, readU32le, unhex } from '../../base/bytes.ts'
import { AV_MAX, AV_MIMES } from '../../media/index.ts'
import { AVATAR } from '../../messaging/index.ts'
import type { Hex } from '../../state/types.ts'

const AV_CHUNK = 40_000
export const AV_CHUNKS = 4
const BLOB = AV_CHUNK * AV_CHUNKS
const AV_MIN = 64
/** The picture's length, then its type. */
const BLOB_HEAD = 5
const [REQUEST, CHUNK] = [0, 1]
const [REQUEST_LENGTH, CHUNK_HEAD] = [10, 12]

export type AvatarFrame =
  | { kind: 'request'; tag: Hex }
  | { kind: 'chunk'; tag: Hex; index: number; count: number; bytes: Uint8Array }

export const requestFrame = (tag: Hex): Uint8Array => gConcat(Uint8Array.of(AVATAR, REQUEST), unhex(tag))

export const chunkFrame = (tag: Hex, index: number, blob: Uint8Array): Uint8Array =>
  gConcat(Uint8Array.of(AVATAR, CHUNK), unhex(tag), Uint8Array.of(index, AV_CHUNKS), blob.subarray(index * AV_CHUNK, (index + 1) * AV_CHUNK))

export function readFrame(data: Uint8Array): AvatarFrame | undefined {
  const tag = hex(data.subarray(2, 10))
  if (data[1] === REQUEST && data.length === REQUEST_LENGTH) return { kind: 'request', tag }
  if (data[1] !== CHUNK || data.length !== CHUNK_HEAD + AV_CHUNK) return undefined
  return { kind: 'chunk', tag, index: data[10]!, count: data[11]!, bytes: data.slice(CHUNK_HEAD) }
}

export function packPicture(picture: Uint8Array, mime: string): Uint8Array {
  const blob = new Uint8Array(BLOB)
  new DataView(blob.buffer).setUint32(0, picture.length, true)
  blob[4] = (AV_MIMES as readonly string[]).indexOf(mime) + 1
  blob.set(picture, BLOB_HEAD)
  return blob
}

/** The type that the sender states counts for nothing. Nothing may stand behind the picture. */
export function unpackPicture(pieces: readonly Uint8Array[]): Uint8Array | undefined {
  const blob = gConcat(...pieces)
  const end = BLOB_HEAD + readU32le(blob, 0)
  if (end < BLOB_HEAD + AV_MIN || end > BLOB_HEAD + AV_MAX) return undefined
  return blob.subarray(end).some(Boolean) ? undefined : blob.slice(BLOB_HEAD, end)
}

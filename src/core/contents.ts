/** What a seal holds: a frame of a session, or the initial that begins one. */
import { gConcat, NOTHING } from '../base/bytes.ts'
import { bigEndian, bytes, decode, encode, fixed, MAX_ENVELOPE, optional, record, variants, type ValueOf } from '../wire/index.ts'
import { KEM_CIPHERTEXT_LENGTH, KEM_PUBLIC_LENGTH, sha256 } from './binding.ts'
import { LABELS } from './labels.ts'

/**
 * Session-control records fill one length on every frame, and another one on every initial, so that none of them shows in
 * a size. The client's largest set on a frame has 71 bytes; on an initial 47, and the reply route adds 55.
 */
export const FRAME_EXT_LENGTH = 72
export const INITIAL_EXT_LENGTH = 128

const key = fixed(32)
/** Ids and generations of keys take four bytes each, or an envelope's length would tell of them. */
const number = bigEndian(4)
const pqKey = record({ generation: number, key: fixed(KEM_PUBLIC_LENGTH) })
const frame = bytes(MAX_ENVELOPE)

const layout = variants({
  Message: [1, {
    sender: key,
    ext: fixed(FRAME_EXT_LENGTH),
    /** The sender's own post-quantum key, now and then, so that the answers stay hybrid. */
    refresh: optional(pqKey),
    frame,
  }],
  Initial: [2, {
    sender: key,
    agreement: key,
    agreementSignature: fixed(64),
    eph: key,
    /** Which keys of the receiver the sender used; 0 for no one-time prekey. */
    prekeyId: number,
    oneTimeId: number,
    kem: optional(record({ generation: number, ciphertext: fixed(KEM_CIPHERTEXT_LENGTH) })),
    /** The sender's own post-quantum key, so that the first answer is hybrid already. */
    pq: optional(pqKey),
    ext: fixed(INITIAL_EXT_LENGTH),
    frame,
  }],
})
type Content = ValueOf<typeof layout>
export type Message = Extract<Content, { kind: 'Message' }>
export type Initial = Extract<Content, { kind: 'Initial' }>

export const writeContent = (content: Content): Uint8Array => encode(layout, content)
/** Of all that travels beside a session's frame, and of the box it lies in: the frame vouches for it. */
export const besideDigest = (box: Uint8Array, message: Message): Uint8Array =>
  sha256(LABELS.beside, box, writeContent({ ...message, frame: NOTHING }))
/** Views. Zeros behind the content are padding. */
export const readContent = (from: Uint8Array): Content => decode(layout, from)

export function readInitial(from: Uint8Array): Initial {
  const content = readContent(from)
  if (content.kind !== 'Initial') throw new Error('core: not an initial')
  return content
}

/** A list of records: type (1 to 255), length, value; a type 0 or the end of the bytes ends it. */
export interface ExtRecord {
  type: number
  value: Uint8Array
}

/** Whatever is not a whole record ends the list. */
export function readExt(ext: Uint8Array): ExtRecord[] {
  const records: ExtRecord[] = []
  for (let at = 0; ext[at]; ) {
    const end = at + 2 + (ext[at + 1] ?? ext.length)
    if (end > ext.length) break
    records.push({ type: ext[at]!, value: ext.subarray(at + 2, end) })
    at = end
  }
  return records
}

export const writeExt = (records: readonly ExtRecord[]): Uint8Array =>
  gConcat(...records.flatMap(({ type, value }) => [Uint8Array.of(type, value.length), value]))

export function padExt(ext: Uint8Array, length: number): Uint8Array {
  if (ext.length > length) throw new RangeError(`core: session-control records take ${ext.length} of ${length} bytes`)
  const padded = new Uint8Array(length)
  padded.set(ext)
  return padded
}

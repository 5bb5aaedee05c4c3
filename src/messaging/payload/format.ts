/**
 * The inner payload of every pairwise frame: two bytes of length, one flag that says whether the body is wrapped by
 * the pre-shared-key layer, the body, and zeros up to one of a few sizes, so that a beacon looks like a short text.
 */
import { dec, enc } from '../../base/bytes.ts'
import { TIMED, TIMEDV } from './markers.ts'

export const PSK_PLAIN = 0
export const PSK_WRAP = 1

const PAD_BUCKETS = [128, 256, 512, 1024, 2048, 4096]
const PAD_STEP = 4096
const PAD_TOP = 49_152
const LENGTH_TOP = 0xffff

/**
 * The longest text one message may carry. A frame that no relay takes would stand at the head of a strict queue for
 * good; this one still fits with a quote, both key layers and its padding.
 */
export const MAX_TEXT_BYTES = 32_768

export function textFits(text: string): boolean {
  return enc(text).length <= MAX_TEXT_BYTES
}

export function padBucket(length: number): number {
  const bucket = PAD_BUCKETS.find((size) => length <= size)
  if (bucket) return bucket
  const stepped = Math.ceil(length / PAD_STEP) * PAD_STEP
  return stepped <= PAD_TOP ? stepped : length
}

/** `data` is the flag and the body. */
export function pad(data: Uint8Array): Uint8Array {
  if (data.length > LENGTH_TOP) throw new RangeError(`payload: ${data.length} bytes do not fit its length field`)
  const out = new Uint8Array(padBucket(2 + data.length))
  out[0] = data.length >> 8
  out[1] = data.length & 0xff
  out.set(data, 2)
  return out
}

/** Never fails: a length that does not fit yields the rest of the data. */
export function unpad(data: Uint8Array | null | undefined): Uint8Array {
  if (!data) return new Uint8Array()
  if (data.length < 2) return data
  const length = (data[0]! << 8) | data[1]!
  return 2 + length <= data.length ? data.subarray(2, 2 + length) : data.subarray(2)
}

/**
 * A text without leading control characters. The first byte of a body names its kind, so a text that began with one
 * would reach the peer as a command: "delete this contact" among them.
 */
export function plainText(text: string): string {
  let at = 0
  while (at < text.length && text.charCodeAt(at) < 0x20) at++
  return at ? text.slice(at) : text
}

/** `ttlCode`: seconds of a view-started timer when `view`, else a code of the chat's timer table, 0 for none. */
export function buildPayload(text: string, ttlCode = 0, view = false): Uint8Array {
  const body = enc(plainText(text))
  if (!ttlCode) return body
  const out = new Uint8Array(2 + body.length)
  out[0] = view ? TIMEDV : TIMED
  out[1] = ttlCode
  out.set(body, 2)
  return out
}

/** The text of a body, or of what follows a timer prefix. */
export function readText(bytes: Uint8Array): string {
  return plainText(dec(bytes))
}

/** Unsigned LEB128 of an unsigned 32-bit number. */
export function writeVarint(value: number): Uint8Array {
  const out: number[] = []
  let rest = value >>> 0
  do {
    const low = rest & 0x7f
    rest >>>= 7
    out.push(rest ? low | 0x80 : low)
  } while (rest)
  return Uint8Array.from(out)
}

export function readVarint(bytes: Uint8Array, pos: { i: number }): number {
  let value = 0
  for (let shift = 0; ; shift += 7) {
    const byte = bytes[pos.i]
    if (byte === undefined) throw new Error('varint eof')
    pos.i++
    if (shift < 32) value = (value | ((byte & 0x7f) << shift)) >>> 0
    if (byte < 0x80) return value
  }
}

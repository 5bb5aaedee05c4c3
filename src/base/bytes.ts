/** Bytes, hex and UTF-8 under the names the whole client uses. Pure: the relay and the core build on it too. */

const HEX_PAIRS = (() => {
  const table = new Uint16Array(256)
  const digits = '0123456789abcdef'
  // Two ASCII characters per entry, laid out so that one little-endian write puts the high nibble first.
  for (let i = 0; i < 256; i++) table[i] = digits.charCodeAt(i >> 4) | (digits.charCodeAt(i & 15) << 8)
  return table
})()
const asciiDecoder = new TextDecoder()
const utf8Encoder = new TextEncoder()
const utf8Decoder = new TextDecoder()

/** Exactly 32 lower-case hex characters: a 16-byte id. */
export const HEX16 = /^[0-9a-f]{32}$/
/** Exactly 64 lower-case hex characters: a 32-byte key or digest. */
export const HEX32 = /^[0-9a-f]{64}$/

/** No bytes: what an absent key, record or salt is in a call that takes bytes. */
export const NOTHING = new Uint8Array(0)

/** Runs over much of the record on a save: by the browser itself where it can, else with one buffer and nothing per byte. */
export function hex(bytes: ArrayLike<number>): string {
  if (!(bytes instanceof Uint8Array)) {
    return Array.from(bytes, (b) => b.toString(16).padStart(2, '0')).join('')
  }
  if ('toHex' in bytes) return (bytes as Uint8Array & { toHex(): string }).toHex()
  const out = new Uint8Array((bytes as Uint8Array).length * 2)
  for (let i = 0, at = 0; i < bytes.length; i++) {
    const pair = HEX_PAIRS[bytes[i]!]!
    out[at++] = pair & 0xff
    out[at++] = pair >> 8
  }
  return asciiDecoder.decode(out)
}

/** By the browser itself where it can, since records hold hundreds of kilobytes: strict, and nothing for what is not hex alone. */
function nativeUnhex(text: string): Uint8Array | undefined {
  try {
    return (Uint8Array as { fromHex?: (text: string) => Uint8Array }).fromHex?.(text)
  } catch {
    return undefined
  }
}

/** Lenient as stored records need it: odd digits read as zero, text without a single pair raises. */
export function unhex(text: string): Uint8Array {
  const whole = nativeUnhex(text)
  if (whole?.length) return whole
  const pairs = text.trim().match(/../g)
  if (!pairs) throw new Error('unhex: no hex digits')
  const out = new Uint8Array(pairs.length)
  for (let i = 0; i < pairs.length; i++) out[i] = parseInt(pairs[i]!, 16) || 0
  return out
}

export function enc(text: string): Uint8Array {
  return utf8Encoder.encode(text)
}

/** In one go engines need twice as long for megabytes, such as a whole record at a start, as for the same in steps. */
const DECODED_AT_ONCE = 65_536

export function dec(bytes: Uint8Array): string {
  if (bytes.length <= DECODED_AT_ONCE) return utf8Decoder.decode(bytes)
  const decoder = new TextDecoder()
  let text = ''
  for (let at = 0; at < bytes.length; at += DECODED_AT_ONCE) text += decoder.decode(bytes.subarray(at, at + DECODED_AT_ONCE), { stream: true })
  return text + decoder.decode()
}

/** Ordinary comparison, not constant-time: never for secrets that an outsider can probe. */
export function bytesEq(a: Uint8Array | null | undefined, b: Uint8Array | null | undefined): boolean {
  if (!a || !b || a.length !== b.length) return false
  for (let i = 0; i < a.length; i++) if (a[i] !== b[i]) return false
  return true
}

/** Best effort: the memory is zeroed, copies the engine made are beyond reach. */
export function wipeBytes(bytes: Uint8Array | null | undefined): void {
  try {
    bytes?.fill(0)
  } catch {
    // A detached or foreign buffer holds nothing of ours any more.
  }
}

export function gConcat(...parts: Uint8Array[]): Uint8Array {
  let length = 0
  for (const part of parts) length += part.length
  const out = new Uint8Array(length)
  let at = 0
  for (const part of parts) {
    out.set(part, at)
    at += part.length
  }
  return out
}

/** The low 32 bits, least significant byte first. */
export function u32le(value: number): Uint8Array {
  const out = new Uint8Array(4)
  new DataView(out.buffer).setUint32(0, value >>> 0, true)
  return out
}

export function readU32le(bytes: Uint8Array, at = 0): number {
  return (bytes[at]! | (bytes[at + 1]! << 8) | (bytes[at + 2]! << 16) | (bytes[at + 3]! << 24)) >>> 0
}

/** Eight bytes, least significant first, of a whole number below 2^53: beyond it a number is no longer exact. */
export function u64le(value: number): Uint8Array {
  const out = new Uint8Array(8)
  for (let i = 0, rest = Math.floor(value); i < 8; i++, rest = Math.floor(rest / 256)) out[i] = rest % 256
  return out
}

export function readU64le(bytes: Uint8Array, at = 0): number {
  return readU32le(bytes, at) + readU32le(bytes, at + 4) * 0x100000000
}

/** Eight bytes, most significant first: for what is hashed, where labels need all 64 bits. */
export function u64be(value: number | bigint): Uint8Array {
  const out = new Uint8Array(8)
  new DataView(out.buffer).setBigUint64(0, BigInt(value))
  return out
}

/** The low 16 bits, most significant byte first. */
export function u16be(value: number): Uint8Array {
  return Uint8Array.of((value >> 8) & 0xff, value & 0xff)
}

export const ZERO32: Uint8Array = new Uint8Array(32)

/** The SHA-256 digest as 64 hex digits. The platform's digest exists on secure origins only: TLS or localhost. */
export async function sha256hex(bytes: Uint8Array): Promise<string> {
  return hex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as BufferSource)))
}

/** Refuses a byte string of the wrong length, naming it. */
export function exactly(value: Uint8Array, length: number, name: string): Uint8Array {
  if (value.length !== length) throw new RangeError(`${name}: expected ${length} bytes, got ${value.length}`)
  return value
}

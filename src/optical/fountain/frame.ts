/** One frame of a stream of codes, byte for byte. All numbers have their most significant byte first. */
import { enc } from '../../base/bytes.ts'

const MAGIC = enc('ZOX1')
const HEADER_LEN = 24
export const HASH_LEN = 8
/** What a code of the stream's size holds with room to spare. No sender uses another. */
export const DEFAULT_BLOCK = 600
const MIB = 1024 * 1024
/** The largest file, and what may be said about it. */
export const MAX_PAYLOAD = 48 * MIB + 3 + 0xffff

const AT = { total: 4, hash: 8, block: 16, seed: 18, crc: 22 }

export interface Frame {
  total: number
  hash: Uint8Array
  seed: number
  shard: Uint8Array
}

const CRC = Uint16Array.from({ length: 256 }, (_, byte) => {
  let sum = byte << 8
  for (let bit = 0; bit < 8; bit++) sum = ((sum << 1) ^ (sum & 0x8000 ? 0x1021 : 0)) & 0xffff
  return sum
})

/** CRC-16/IBM-3740 of the first `length` bytes, going on from `sum`. */
export function crc16(bytes: Uint8Array, length = bytes.length, sum = 0xffff): number {
  for (let at = 0; at < length; at++) sum = ((sum << 8) & 0xffff) ^ CRC[(sum >> 8) ^ bytes[at]!]!
  return sum
}

const frameCrc = (frame: Uint8Array): number => crc16(frame.subarray(HEADER_LEN), undefined, crc16(frame, AT.crc))

const view = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

export function writeFrame({ total, hash, seed, shard }: Frame): Uint8Array {
  const frame = new Uint8Array(HEADER_LEN + shard.length)
  const fields = view(frame)
  frame.set(MAGIC)
  fields.setUint32(AT.total, total)
  frame.set(hash, AT.hash)
  fields.setUint16(AT.block, shard.length)
  fields.setUint32(AT.seed, seed)
  frame.set(shard, HEADER_LEN)
  fields.setUint16(AT.crc, frameCrc(frame))
  return frame
}

/**
 * Nothing for what is damaged, foreign, or announces more than anybody sends. Any picture may hold such a frame, so its
 * numbers must not decide how much memory is taken.
 */
export function readFrame(bytes: Uint8Array | null | undefined): Frame | undefined {
  if (bytes?.length !== HEADER_LEN + DEFAULT_BLOCK || MAGIC.some((byte, at) => bytes[at] !== byte)) return undefined
  const fields = view(bytes)
  const total = fields.getUint32(AT.total)
  if (fields.getUint16(AT.crc) !== frameCrc(bytes) || fields.getUint16(AT.block) !== DEFAULT_BLOCK || total > MAX_PAYLOAD) return undefined
  return { total, hash: bytes.slice(AT.hash, AT.hash + HASH_LEN), seed: fields.getUint32(AT.seed), shard: bytes.slice(HEADER_LEN) }
}

export const blocksIn = (total: number, block = DEFAULT_BLOCK): number => Math.max(1, Math.ceil(total / block))

export function mix(into: Uint8Array, other: Uint8Array): void {
  for (let at = 0; at < other.length; at++) into[at]! ^= other[at]!
}

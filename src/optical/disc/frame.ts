/** One frame of the disc code: its 80 bytes, and where their bits lie on the rings. */
import { enc } from '../../base/bytes.ts'
import { DATA_SHARDS, SHARD_SIZE, TOTAL_SHARDS } from './shards.ts'

/** Of the payload, of a frame and of the outer ring alike. Readers refuse every other. */
export const VERSION = 1
export const FLAG_COMPRESSED = 1

/** One bit each, all around. */
export const SECTORS = 128
export const DATA_RINGS = 5
export const FRAME_BYTES = 80
export const FRAME_BITS = FRAME_BYTES * 8

const MAGIC = enc('ZCC1')
const HEADER_BYTES = 25
const CRC_AT = FRAME_BYTES - 4

const CRC_TABLE = Uint32Array.from({ length: 256 }, (_, byte) => {
  let sum = byte
  for (let bit = 0; bit < 8; bit++) sum = (sum >>> 1) ^ (sum & 1 ? 0x82f63b78 : 0)
  return sum
})

/** Castagnoli's, as storage networks use it. */
export function crc32c(bytes: Uint8Array): number {
  let sum = 0xffffffff
  for (const byte of bytes) sum = (sum >>> 8) ^ CRC_TABLE[(sum ^ byte) & 0xff]!
  return (sum ^ 0xffffffff) >>> 0
}

/** What all frames of one showing have in common. */
export interface Showing {
  codeId: number
  generation: number
  flags?: number
  rawLen: number
  compressedLen: number
  /** How the digest of the uncompressed payload begins. */
  payloadHash32: Uint8Array
}
export interface ZccFrame extends Showing {
  frameId: number
  shardIndex: number
  shard: Uint8Array
}

export function buildZccFrame(f: ZccFrame): Uint8Array {
  if (f.shard.length !== SHARD_SIZE) throw new Error('ZCC1: bad shard size')
  if (f.payloadHash32.length !== 4) throw new Error('ZCC1: payloadHash32 must be 4 bytes')
  const frame = new Uint8Array(FRAME_BYTES)
  const fields = new DataView(frame.buffer)
  frame.set(MAGIC)
  frame.set([VERSION, f.flags ?? 0], 4)
  fields.setUint32(6, f.codeId)
  fields.setUint16(10, f.generation)
  fields.setUint16(12, f.frameId)
  frame.set([f.shardIndex, DATA_SHARDS, TOTAL_SHARDS], 14)
  fields.setUint16(17, f.rawLen)
  fields.setUint16(19, f.compressedLen)
  frame.set(f.payloadHash32, 21)
  frame.set(f.shard, HEADER_BYTES)
  fields.setUint32(CRC_AT, crc32c(frame.subarray(0, CRC_AT)))
  return frame
}

/** Null for anything but 80 intact bytes. */
export function parseZccFrame(bytes: Uint8Array | null | undefined) {
  if (bytes?.length !== FRAME_BYTES || MAGIC.some((byte, at) => bytes[at] !== byte)) return null
  const fields = new DataView(bytes.buffer, bytes.byteOffset, FRAME_BYTES)
  if (fields.getUint32(CRC_AT) !== crc32c(bytes.subarray(0, CRC_AT))) return null
  return {
    version: bytes[4]!,
    flags: bytes[5]!,
    codeId: fields.getUint32(6),
    generation: fields.getUint16(10),
    frameId: fields.getUint16(12),
    shardIndex: bytes[14]!,
    dataShards: bytes[15]!,
    totalShards: bytes[16]!,
    rawLen: fields.getUint16(17),
    compressedLen: fields.getUint16(19),
    payloadHash32: bytes.subarray(21, HEADER_BYTES),
    shard: bytes.subarray(HEADER_BYTES, CRC_AT),
  }
}

/** Bit by bit, the highest of each byte first; the innermost ring has the first 128. */
export const frameToBits = (frame: Uint8Array): Uint8Array =>
  Uint8Array.from({ length: FRAME_BITS }, (_, bit) => (frame[bit >> 3]! >> (7 - (bit & 7))) & 1)

export function bitsToBytes(bits: ArrayLike<number>): Uint8Array {
  const bytes = new Uint8Array(FRAME_BYTES)
  for (let bit = 0; bit < FRAME_BITS; bit++) if (bits[bit]) bytes[bit >> 3]! |= 0x80 >> (bit & 7)
  return bytes
}

/** By how many sectors the data rings of a frame are turned: a stain then never covers the same bits twice. */
export const phaseForFrame = (frame: number): number => Math.round((frame * SECTORS) / TOTAL_SHARDS) % SECTORS

// ── The outer ring: where the code begins, and which frame this is ───────────────────────────────────────────────

export const SYNC_PAT = [1, 1, 0, 1, 0, 1, 0, 0, 1, 0, 1, 1, 1, 0, 0, 0, 1, 1, 1, 0, 1, 0, 0, 1, 0, 0, 1, 1, 0, 1, 0, 0]
/** Where each part of the ring begins, and where the last one ends. */
export const SYNC_AT = { frameId: 32, generation: 40, version: 48, guard: 56, dark: 96, light: 106 }

const bitsOf = (value: number, count: number): number[] => Array.from({ length: count }, (_, at) => (value >> (count - 1 - at)) & 1)

export function buildSyncRing(frameId: number, generation: number): Uint8Array {
  const ring = new Uint8Array(SECTORS)
  ring.set(SYNC_PAT)
  ring.set(bitsOf(frameId, 8), SYNC_AT.frameId)
  ring.set(bitsOf(generation, 8), SYNC_AT.generation)
  ring.set(bitsOf(VERSION, 4), SYNC_AT.version)
  for (let sector = SYNC_AT.guard; sector < SYNC_AT.dark; sector += 2) ring[sector] = 1
  ring.fill(1, SYNC_AT.dark, SYNC_AT.light)
  return ring
}

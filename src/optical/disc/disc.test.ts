/*
 * Follows a contact through the whole disc format: shards, frames, rings, and the signed payload
 * inside. The lower layers are tested first on made-up bytes, and then one contact is encoded,
 * collected from part of its frames, decoded and compared. Exact bytes and bits are written out
 * where a change of layout would leave older readers unable to follow. The last tests cover what
 * the encoder and the payload reader refuse.
 */
import { describe, expect, it, vi } from 'vitest'
import { enc, gConcat } from '../../base/bytes.ts'
import { Accumulator } from './accumulator.ts'
import { inflateRaw, zcc1Encode } from './encode.ts'
import { buildSyncRing, buildZccFrame, crc32c, frameToBits, bitsToBytes, parseZccFrame, phaseForFrame } from './frame.ts'
import { decodeContactPayload, zcc1Canonical } from './payload.ts'
import { rsDecode, rsEncode, SHARD_SIZE, type Shard } from './shards.ts'

const bytes = (length: number, seed = 1): Uint8Array => Uint8Array.from({ length }, (_, at) => (at * 97 + seed * 41) & 0xff)
const data = Array.from({ length: 8 }, (_, at) => bytes(SHARD_SIZE, at))
const blob = gConcat(...data)
/**
 * The position becomes the index, so the eight data shards are 0 to 7 and the four made from them
 * 8 to 11.
 */
const shards: Shard[] = [...data, ...rsEncode(data)].map((shard, index) => ({ index, bytes: shard }))
const sig = bytes(64)
const relay = { url: 'wss://r1.example.org', key: 'ab'.repeat(32) }

/** Every choice of eight of the twelve. */
function choices(from = 0, left = 8): number[][] {
  if (!left) return [[]]
  // Stops early enough to leave room for the rest: with eight to choose from 0, the first is 0 to
  // 4, as after 5 only six would remain.
  return Array.from({ length: 13 - left - from }, (_, at) => from + at).flatMap((first) => choices(first + 1, left - 1).map((rest) => [first, ...rest]))
}

describe('twelve shards', () => {
  it('give the data back from any eight, but for ten choices', () => {
    const failed = choices().filter((choice) => {
      // Reversed in place, so the shards arrive in falling order, which must not matter. The list
      // of failures below turns each choice back.
      const back = rsDecode(choice.reverse().map((index) => shards[index]!))
      if (back) expect(Buffer.compare(back, blob)).toBe(0)
      return !back
    })
    expect(choices().length).toBe(495)
    expect(failed.map((choice) => choice.reverse().join()).sort()).toEqual([
      '0,1,2,3,6,8,9,10', '0,1,2,5,7,8,9,10', '0,1,4,6,7,8,9,10', '0,2,4,5,6,8,9,10', '0,3,5,6,7,8,9,10', '1,2,4,5,6,8,9,10',
      '1,3,4,5,7,8,9,10', '2,3,4,5,6,8,9,10', '2,4,5,6,7,8,9,10', '2,4,5,6,8,9,10,11',
    ])
  })

  it('take a wrong one for none', () => {
    expect(shards[8]!.bytes[7]).toBe(data.reduce((sum, shard) => sum ^ shard[7]!, 0))
    // Index 12 does not exist, 64 bytes are not the length of a shard, and shard 0 comes twice.
    // That leaves seven different ones, one too few, until shard 11 makes eight.
    const doubtful = [{ index: 12, bytes: sig }, { index: 0, bytes: sig }, shards[0]!, ...shards.slice(0, 7)]
    expect([rsDecode(doubtful), rsDecode([...doubtful, shards[11]!])]).toEqual([null, blob])
  })
})

describe('a frame', () => {
  const fields = { codeId: 0xfedcba98, generation: 0x1234, frameId: 5, shardIndex: 5, rawLen: 300, compressedLen: 290, flags: 1 }
  const frame = buildZccFrame({ ...fields, payloadHash32: bytes(4), shard: data[5]! })

  it('keeps what it was given, and no bit of it can change unseen', () => {
    expect(parseZccFrame(frame)).toEqual({ ...fields, version: 1, dataShards: 8, totalShards: 12, payloadHash32: bytes(4), shard: data[5] })
    // Numbers lie with their high byte first: 1, 44 is 256 + 44 = 300 for rawLen, and 1, 34 is 290
    // for compressedLen.
    expect([...frame.subarray(0, 21)]).toEqual([90, 67, 67, 49, 1, 1, 0xfe, 0xdc, 0xba, 0x98, 0x12, 0x34, 0, 5, 5, 8, 12, 1, 44, 1, 34])
    // The frame has 80 bytes, so 640 copies differ from it in one bit each. Bit 13, for example,
    // is in byte 1 under the mask 32.
    const survivors = Array.from({ length: 640 }, (_, bit) => frame.map((byte, at) => (at === bit >> 3 ? byte ^ (1 << (bit & 7)) : byte)))
    expect([...survivors, frame.subarray(1), gConcat(frame, enc('x'))].filter(parseZccFrame)).toEqual([])
    expect(crc32c(enc('123456789'))).toBe(0xe3069283)
  })

  it('lies on the rings where readers expect it', () => {
    // The first byte is 90, or 01011010: the highest bit of a byte goes first.
    expect([...frameToBits(frame).subarray(0, 8)]).toEqual([0, 1, 0, 1, 1, 0, 1, 0])
    expect(bitsToBytes(frameToBits(frame))).toEqual(frame)
    // Twelve frames share a turn of 128 sectors, rounded to whole ones: frame 1 is turned by
    // 10.67, so 11, and frame 2 by 21.33, so 21.
    expect([...Array(12).keys()].map(phaseForFrame)).toEqual([0, 11, 21, 32, 43, 53, 64, 75, 85, 96, 107, 117])
    // The first eight of these bits read 5, the number of the frame, and the next eight 0x34, the
    // low byte of the generation.
    expect([...buildSyncRing(5, 0x1234).subarray(32, 60)].join('')).toBe('0000010100110100000100001010')
  })
})

describe('a contact on a disc', () => {
  it.each([['compressed', false], ['where the browser compresses nothing', true]])('comes back from eight frames, %s', async (_case, plain) => {
    if (plain) vi.stubGlobal('CompressionStream', undefined)
    const payload = { contact: 'ADDRESS', relays: [relay], expiresAt: 1_800_000_000 }
    const code = await zcc1Encode({ ...payload, signFn: async () => sig, codeId: 7, generation: 0x51234 })
    vi.unstubAllGlobals()

    const reader = new Accumulator()
    const other = await zcc1Encode({ ...payload, signFn: async () => sig, codeId: 7, generation: 1 })
    // Nine new frames are taken, though the first three data shards are not among them. The
    // repeated frame 5 is refused, and so is the one with the same codeId but another generation.
    const added = [...code.frames.slice(3), code.frames[5]!, other.frames[0]!].map(({ frame }) => reader.add(frame))
    expect([added, reader.ready(), reader.generation]).toEqual([[...Array(9).fill(true), false, false], true, 0x1234])
    const { compressedLen, flags } = reader.meta!
    // The data comes back with the zeros that filled up its last shards, so it is cut to
    // compressedLen first.
    const raw = await inflateRaw(rsDecode(reader.getShards())!.subarray(0, compressedLen), !!flags)
    expect([code.compressed, raw.length]).toEqual([!plain, code.rawLen])
    expect(decodeContactPayload(raw)).toEqual({ ...payload, version: 1, sig, canonical: zcc1Canonical(payload) })
  })

  it('is refused where it does not fit', async () => {
    const made = (more: object): Promise<unknown> => zcc1Encode({ contact: 'A', relays: [], signFn: async () => sig, ...more })
    const url = (length: number) => [{ ...relay, url: 'x'.repeat(length) }]
    // Each character carries one random byte, so compression cannot bring the text much below 400
    // bytes, and the signature and the other fields take it past 408.
    const random = Array.from(crypto.getRandomValues(new Uint8Array(400)), (byte) => String.fromCharCode(0x400 + byte)).join('')
    await expect(made({ relays: url(200) })).resolves.toBeTruthy()
    await expect(made({ relays: url(201) })).rejects.toThrow('ZCC1: relay url too long')
    await expect(made({ relays: [relay, relay, relay] })).rejects.toThrow('ZCC1: max 2 relays')
    await expect(made({ signFn: async () => bytes(63) })).rejects.toThrow('ZCC1: need a 64-byte identity signature')
    await expect(made({ contact: random })).rejects.toThrow(/^ZCC1: payload overflow \(\d+ > 408\)$/)
  })

  it('is read strictly up to its signature', () => {
    const canonical = zcc1Canonical({ contact: 'A', relays: [relay] })
    expect(decodeContactPayload(gConcat(canonical, sig, enc('more')))).toMatchObject({ sig, canonical, relays: [relay], expiresAt: 0 })
    // A copy that ends right after byte 19, the number of relays. Three is refused before any
    // relay is read, or the complaint would be about a truncated payload.
    const counted = canonical.slice(0, 20)
    counted[19] = 3
    const wrong: [Uint8Array, string][] = [
      [canonical.subarray(0, 6), 'bad canonical domain'], [canonical.subarray(0, 7), 'truncated payload'], [counted, 'too many relays'],
      [canonical.map((byte, at) => (at === 7 ? 2 : byte)), 'unsupported version'], [gConcat(canonical, sig.subarray(1)), 'truncated payload'],
    ]
    for (const [raw, reason] of wrong) expect(() => decodeContactPayload(raw)).toThrow(`ZCC1: ${reason}`)
  })
})

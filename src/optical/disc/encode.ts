/** A signed contact as the twelve frames that a disc shows in turn. */
import { gConcat } from '../../base/bytes.ts'
import { pumpStream } from '../pump.ts'
import { buildSyncRing, buildZccFrame, FLAG_COMPRESSED, frameToBits } from './frame.ts'
import { SIG_BYTES, zcc1Canonical, type ContactPayload } from './payload.ts'
import { DATA_BYTES, DATA_SHARDS, rsEncode, SHARD_SIZE } from './shards.ts'

async function deflateRaw(bytes: Uint8Array): Promise<{ data: Uint8Array; compressed: boolean }> {
  // The constructor raises where the class or this format is missing, and the await keeps a later
  // failure inside the try as well.
  try {
    return { data: gConcat(...(await pumpStream(new CompressionStream('deflate-raw'), bytes))), compressed: true }
  } catch {
    // This browser compresses nothing. Most payloads fit as they are.
    return { data: bytes, compressed: false }
  }
}

/**
 * The flag has to be the one the frames carry: plain bytes put through the decompressor would
 * raise.
 */
export async function inflateRaw(bytes: Uint8Array, compressed: boolean): Promise<Uint8Array> {
  return compressed ? gConcat(...(await pumpStream(new DecompressionStream('deflate-raw'), bytes))) : bytes
}

const sha256b = async (bytes: Uint8Array): Promise<Uint8Array> => new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as BufferSource))

export interface DiscFrame {
  bits: Uint8Array
  sync: Uint8Array
  frame: Uint8Array
}

/** Tells two showings apart, and guards nothing. */
const label = (below: number): number => Math.floor(Math.random() * below)

export async function zcc1Encode({ signFn, codeId, generation, ...payload }: ContactPayload & {
  signFn: (canonical: Uint8Array) => Promise<Uint8Array>
  codeId?: number | null
  generation?: number | null
}) {
  const canonical = zcc1Canonical(payload)
  const sig = await signFn(canonical)
  // Checked before anything is packed, since the reader finds the signature by its fixed length
  // right behind the canonical bytes.
  if (sig?.length !== SIG_BYTES) throw new Error('ZCC1: need a 64-byte identity signature')
  const raw = gConcat(canonical, sig)
  const { data, compressed } = await deflateRaw(raw)
  if (data.length > DATA_BYTES) throw new Error(`ZCC1: payload overflow (${data.length} > ${DATA_BYTES})`)

  // What the data leaves free stays zero. With 290 bytes and shards of 51, five are full, the
  // sixth holds 35 bytes, and the last two are empty; compressedLen tells the reader where to
  // stop.
  const blob = new Uint8Array(DATA_BYTES)
  blob.set(data)
  const dataShards = Array.from({ length: DATA_SHARDS }, (_, at) => blob.subarray(at * SHARD_SIZE, (at + 1) * SHARD_SIZE))
  // These values are also returned, so a caller learns the generation as frames carry it: 0x51234
  // becomes 0x1234.
  const showing = {
    codeId: codeId ?? label(0xffffffff),
    generation: generation == null ? label(0xffff) : generation & 0xffff,
    rawLen: raw.length,
    compressedLen: data.length,
  }
  // The same in each frame, so a reader can start with whichever it sees first. The hash is taken
  // before compression, over contact and signature together.
  const common = { ...showing, flags: compressed ? FLAG_COMPRESSED : 0, payloadHash32: (await sha256b(raw)).slice(0, 4) }
  // One number serves as frame, shard and sync ring. zcc1Animate turns the rings by the position
  // in this list, so the order has to stay.
  const frames = [...dataShards, ...rsEncode(dataShards)].map((shard, at): DiscFrame => {
    const frame = buildZccFrame({ ...common, frameId: at, shardIndex: at, shard })
    return { bits: frameToBits(frame), sync: buildSyncRing(at, showing.generation), frame }
  })
  return { frames, codeId: showing.codeId, generation: showing.generation, rawLen: raw.length, compressedLen: data.length, compressed }
}

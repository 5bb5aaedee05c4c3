/** Everything about the disc code in one table. Loaded when somebody first needs it. */
import { b64dec, b64enc } from '../../base/base64.ts'
import { gConcat, u16be, unhex } from '../../base/bytes.ts'
import { Accumulator } from './accumulator.ts'
import { RADII, RENDER_SIZE, renderZcc1Frame, SYNC_RADIUS, zcc1Animate } from './draw.ts'
import { inflateRaw, zcc1Encode } from './encode.ts'
import { zcc1FindCode } from './find.ts'
import {
  bitsToBytes, buildSyncRing, buildZccFrame, crc32c, DATA_RINGS, FRAME_BYTES, frameToBits, parseZccFrame, phaseForFrame, SECTORS, VERSION,
} from './frame.ts'
import { decodeContactPayload, MAX_RELAYS, zcc1Canonical } from './payload.ts'
import { discEdgeRays, ellipseAngle, estimateDiscEllipse, refineAffineSync, zcc1FitDisc, zcc1Refine } from './register.ts'
import {
  affinePoint, binarizeRing, buildSyncReference, decodeR6, findTheta0, ringToBits, sampleRing, sampleRingAffine, sampleRingRot, syncAnalog,
} from './rings.ts'
import { zcc1ScanFrame } from './scan.ts'
import { DATA_SHARDS, gfMul, PARITY_SHARDS, rsDecode, rsEncode, SHARD_SIZE, TOTAL_SHARDS } from './shards.ts'
import { FrameVoters } from './voters.ts'

/**
 * Big-endian, high half first: 0x12345678 becomes 12 34, then 56 78. The unsigned shift keeps
 * values from 2 ** 31 upwards positive. The second call passes the whole value and relies on u16be
 * to keep only its low 16 bits.
 */
const u32be = (value: number): Uint8Array => gConcat(u16be(value >>> 16), u16be(value))
/**
 * Takes one list where gConcat takes separate arguments. The list is spread into a call, so it
 * suits a handful of pieces, not a huge number of them.
 */
const concatBytes = (list: readonly Uint8Array[]): Uint8Array => gConcat(...list)

/**
 * The entries are the imported values themselves, without wrappers. Most keep their own name;
 * hexToBytes, bytesToB64 and b64ToBytes rename the shared helpers, so a caller of the table
 * depends on these names and not on those in the base modules. Accumulator and FrameVoters are
 * classes: a FrameVoters holds the tallies of one generation at a time, so separate readings need
 * separate instances.
 */
export const ZCC1 = {
  SECTORS, DATA_RINGS, DATA_SHARDS, PARITY_SHARDS, TOTAL_SHARDS, SHARD_SIZE, FRAME_BYTES, VERSION, MAX_RELAYS, RADII, SYNC_RADIUS, RENDER_SIZE,
  crc32c, gfMul, rsEncode, rsDecode, buildZccFrame, parseZccFrame, zcc1Canonical, zcc1Encode, frameToBits, bitsToBytes, phaseForFrame,
  buildSyncRing, inflateRaw, hexToBytes: unhex, bytesToB64: b64enc, b64ToBytes: b64dec, concatBytes, u16be, u32be, Accumulator, decodeContactPayload,
  renderZcc1Frame, zcc1Animate,
  sampleRing, sampleRingRot, sampleRingAffine, affinePoint, ringToBits, binarizeRing, buildSyncReference, syncAnalog, findTheta0, decodeR6, FrameVoters,
  zcc1FindCode, discEdgeRays, zcc1FitDisc, zcc1Refine, estimateDiscEllipse, ellipseAngle, refineAffineSync,
  zcc1ScanFrame,
}

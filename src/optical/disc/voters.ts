import { bitsToBytes, FRAME_BITS, parseZccFrame } from './frame.ts'
import { unpermutePhase } from './rings.ts'
import { TOTAL_SHARDS } from './shards.ts'

interface Tally {
  acc: Int32Array
  n: number
}

/** Several pictures of one frame, each with a few wrong bits: the majority is often right. */
export class FrameVoters {
  readonly map = new Map<number, Tally>()
  gen: number | undefined

  /** The frame, once two pictures or more agree on one that is intact. */
  vote(frameId: number, gen: number, bits: ArrayLike<number>): Uint8Array | null {
    if (gen !== this.gen) this.reset()
    this.gen = gen
    const id = frameId % TOTAL_SHARDS
    const tally = this.map.get(id) ?? { acc: new Int32Array(FRAME_BITS), n: 0 }
    this.map.set(id, tally)

    const aligned = tally.n ? alignTo(majority(tally), bits) : bits
    for (let bit = 0; bit < FRAME_BITS; bit++) tally.acc[bit]! += aligned[bit] ? 1 : -1
    tally.n++
    if (tally.n < 2) return null
    const frame = bitsToBytes(majority(tally))
    return parseZccFrame(frame) && frame
  }

  reset(): void {
    this.map.clear()
    this.gen = undefined
  }
}

const majority = ({ acc }: Tally): Uint8Array => Uint8Array.from(acc, (sum) => (sum > 0 ? 1 : 0))

/** The turn found for a picture may be off by up to two sectors. */
function alignTo(voted: Uint8Array, bits: ArrayLike<number>): Uint8Array {
  let best = { equal: -1, bits: voted }
  for (let turn = -2; turn <= 2; turn++) {
    const turned = unpermutePhase(bits, turn)
    const equal = turned.reduce((sum, bit, at) => sum + Number(bit === voted[at]), 0)
    if (equal > best.equal) best = { equal, bits: turned }
  }
  return best.bits
}

import { exactly } from '../../base/bytes.ts'
import { indicesFor, robustSolitonCdf } from './draw.ts'
import { blocksIn, DEFAULT_BLOCK, HASH_LEN, mix, writeFrame } from './frame.ts'

/** Endless frames of one payload. Nobody answers, so whoever missed some simply reads on. */
export class Encoder {
  readonly K: number
  readonly #payload: Uint8Array
  readonly #hash: Uint8Array
  readonly #block: number
  readonly #cdf: Float64Array

  /** The payload is not copied: it must stay as it is. */
  constructor(payload: Uint8Array, contentHash8: Uint8Array, blockSize = DEFAULT_BLOCK) {
    this.#payload = payload
    this.#hash = exactly(contentHash8, HASH_LEN, 'content hash')
    this.#block = blockSize
    this.K = blocksIn(payload.length, blockSize)
    this.#cdf = robustSolitonCdf(this.K)
  }

  frame(i: number): Uint8Array {
    const seed = i % 2 ** 32
    const shard = new Uint8Array(this.#block)
    for (const block of indicesFor(seed, this.K, this.#cdf)) {
      mix(shard, this.#payload.subarray(block * this.#block, (block + 1) * this.#block))
    }
    return writeFrame({ total: this.#payload.length, hash: this.#hash, seed, shard })
  }
}

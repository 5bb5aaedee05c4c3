import { bytesEq } from '../../base/bytes.ts'
import { indicesFor, robustSolitonCdf } from './draw.ts'
import { blocksIn, DEFAULT_BLOCK, mix, readFrame, type Frame } from './frame.ts'

/** A frame that still joins several unknown blocks. Known ones are taken out of it as they turn up. */
interface Joined {
  blocks: Set<number>
  data: Uint8Array
}

/** Collects frames in any order until the payload is whole. The first good frame decides which payload that is. */
export class Decoder {
  done = false
  #stream: { total: number; hash: Uint8Array; K: number; cdf: Float64Array } | undefined
  readonly #seeds = new Set<number>()
  readonly #known = new Map<number, Uint8Array>()
  /** Who waits for a block: looking through all frames would choke on a large file. */
  readonly #waiting = new Map<number, Set<Joined>>()

  get ready(): boolean {
    return this.#stream !== undefined
  }

  /** What the stream says its payload's digest begins with. Whoever uses the payload checks it first. */
  get hash(): Uint8Array | undefined {
    return this.#stream?.hash
  }

  /** True once the payload is whole. What is damaged or belongs to another stream changes nothing. */
  push(bytes: Uint8Array | null | undefined): boolean {
    if (this.done) return true
    const frame = readFrame(bytes)
    if (!frame || !this.#belongs(frame) || this.#seeds.has(frame.seed)) return false
    this.#seeds.add(frame.seed)
    this.#take(frame)
    this.done = this.#known.size === this.#stream!.K
    if (this.done) this.#waiting.clear()
    return this.done
  }

  progress(): number {
    return this.#stream ? this.#known.size / this.#stream.K : 0
  }

  assemble(): Uint8Array | undefined {
    if (!this.done) return undefined
    const { total } = this.#stream!
    const payload = new Uint8Array(total)
    for (const [block, data] of this.#known) {
      const at = block * DEFAULT_BLOCK
      payload.set(data.subarray(0, Math.min(DEFAULT_BLOCK, total - at)), at)
    }
    return payload
  }

  #belongs({ total, hash }: Frame): boolean {
    if (!this.#stream) {
      const K = blocksIn(total)
      this.#stream = { total, hash, K, cdf: robustSolitonCdf(K) }
    }
    return total === this.#stream.total && bytesEq(hash, this.#stream.hash)
  }

  #take({ seed, shard }: Frame): void {
    const { K, cdf } = this.#stream!
    const joined: Joined = { blocks: indicesFor(seed, K, cdf), data: shard }
    for (const block of joined.blocks) {
      const known = this.#known.get(block)
      if (!known) continue
      mix(joined.data, known)
      joined.blocks.delete(block)
    }
    if (joined.blocks.size === 1) return this.#learn(joined)
    for (const block of joined.blocks) {
      const others = this.#waiting.get(block)
      if (others) others.add(joined)
      else this.#waiting.set(block, new Set([joined]))
    }
  }

  /** One block known may leave another frame with a single unknown one, and so on. */
  #learn(first: Joined): void {
    const lone = [first]
    for (let found = lone.pop(); found; found = lone.pop()) {
      const [block] = found.blocks
      if (block === undefined || this.#known.has(block)) continue
      this.#known.set(block, found.data)
      for (const joined of this.#waiting.get(block) ?? []) {
        if (joined === found) continue
        mix(joined.data, found.data)
        joined.blocks.delete(block)
        if (joined.blocks.size === 1) lone.push(joined)
      }
      this.#waiting.delete(block)
    }
  }
}

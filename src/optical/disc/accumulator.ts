/*
 * Collects frames one by one until there are enough shards to rebuild the data. The first frame
 * that is accepted fixes codeId, generation and meta; after that, add() takes only frames of the
 * same showing with an index not yet held. Once ready() agrees, getShards() hands on the shards in
 * order of arrival, each with its index.
 */
import { parseZccFrame, type Showing } from './frame.ts'
import { DATA_SHARDS, TOTAL_SHARDS, type Shard } from './shards.ts'

/** The shards of one showing. The first frame decides which; a wrong one can displace nothing. */
export class Accumulator {
  readonly shards = new Map<number, Uint8Array>()
  codeId: number | undefined
  generation: number | undefined
  meta: Pick<Showing, 'rawLen' | 'compressedLen' | 'payloadHash32'> & { flags: number } | undefined

  /** True for a shard that was new. */
  add(frameBytes: Uint8Array): boolean {
    const frame = parseZccFrame(frameBytes)
    if (!frame || frame.shardIndex >= TOTAL_SHARDS) return false
    if (this.codeId === undefined) {
      this.codeId = frame.codeId
      this.generation = frame.generation
      const { rawLen, compressedLen, flags, payloadHash32 } = frame
      this.meta = { rawLen, compressedLen, flags, payloadHash32: payloadHash32.slice() }
    }
    if (frame.codeId !== this.codeId || frame.generation !== this.generation || this.shards.has(frame.shardIndex)) return false
    this.shards.set(frame.shardIndex, frame.shard.slice())
    return true
  }

  /**
   * Enough by number only: ten of the 495 choices of eight cannot be solved, so further frames may
   * still be needed.
   */
  ready(): boolean {
    return this.shards.size >= DATA_SHARDS
  }

  getShards(): Shard[] {
    return Array.from(this.shards, ([index, bytes]) => ({ index, bytes }))
  }

  reset(codeId?: number, generation?: number): void {
    this.shards.clear()
    this.meta = undefined
    this.codeId = codeId
    this.generation = generation
  }
}

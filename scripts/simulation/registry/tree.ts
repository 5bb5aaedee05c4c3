/** The tree of names in a town, where nearly all buckets stay empty and relays begin by the hundred: it holds only what differs from that. */
import { gConcat } from '../../../src/base/bytes.ts'
import { bucketHash, LEVELS, node, partAround, type Leaf } from '../../../src/registry/buckets.ts'
import { bucketOf, type NamesTree as WholeTree } from '../../../src/registry/proofs.ts'

export * from '../../../src/registry/proofs.ts'

const ROW = 2 ** (LEVELS / 2)
/** Of each level, where nothing stands below. */
const empty: Uint8Array[] = []

export class NamesTree implements Omit<WholeTree, 'copy'> {
  /**
   * Level 0 holds bucket hashes and the top level the root; place i stands over places 2i and 2i +
   * 1 one level down.
   */
  readonly #levels = Array.from({ length: LEVELS + 1 }, () => new Map<number, Uint8Array>())

  constructor() {
    if (!empty.length) empty.push(bucketHash(new Uint8Array(0)))
    // Shared by all trees and filled by the first: each entry is the node of two empty ones below.
    while (empty.length <= LEVELS) empty.push(node(empty.at(-1)!, empty.at(-1)!))
  }

  get root(): Uint8Array {
    // A copy, since the stored array may be the one all trees share.
    return this.#read(LEVELS, 0).slice()
  }

  set(buckets: ReadonlyMap<number, Uint8Array>): void {
    for (const [bucket, names] of buckets) {
      this.#levels[0]!.set(bucket, bucketHash(names))
      // Upwards, as each node reads both children from the level below.
      for (let level = 1; level <= LEVELS; level++) {
        const at = bucket >> level
        this.#levels[level]!.set(at, node(this.#read(level - 1, at * 2), this.#read(level - 1, at * 2 + 1)))
      }
    }
  }

  proof(mapKey: Uint8Array, names: Uint8Array): { bucket: Leaf[]; path: Uint8Array } {
    const { leaves, path } = partAround(names, mapKey)
    return { bucket: leaves, path: gConcat(path, this.path(bucketOf(mapKey))) }
  }

  path(bucket: number): Uint8Array {
    // Flipping the last bit gives the sibling: bucket 5 takes 4, then 3, then 0.
    return gConcat(...Array.from({ length: LEVELS }, (_, level) => this.#read(level, (bucket >> level) ^ 1)))
  }

  row(group?: number): Uint8Array {
    // Without a group, the whole middle level; with one, the bucket hashes under that node of it.
    const [level, from] = group === undefined ? [LEVELS / 2, 0] : [0, group * ROW]
    return gConcat(...Array.from({ length: ROW }, (_, i) => this.#read(level, from + i)))
  }

  #read(level: number, i: number): Uint8Array {
    return this.#levels[level]!.get(i) ?? empty[level]!
  }
}

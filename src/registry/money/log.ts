/**
 * The public logs of money: trees of depth 32 that only grow, whose free places hold zeros. Notes are hashed as the circuit
 * can follow, the others as everything else is.
 */
import { bytesEq } from '../../base/bytes.ts'
import { digest } from '../hashes.ts'
import { bytesOf, node, numberOf } from './field.ts'

export const DEPTH = 32

export interface Hash {
  /** Of the 32 levels, each of a tree without leaves. */
  readonly empty: readonly Uint8Array[]
  /** Asked for again and again, with each block, while nobody pays. */
  readonly roots: WeakMap<Edge, Uint8Array>
  join(left: Uint8Array, right: Uint8Array): Uint8Array
}

function hashOf(join: Hash['join']): Hash {
  const empty: Uint8Array[] = [new Uint8Array(32)]
  while (empty.length <= DEPTH) empty.push(join(empty.at(-1)!, empty.at(-1)!))
  return { empty, join, roots: new WeakMap() }
}

let notes: Hash | undefined
let others: Hash | undefined
/** Of commitments. Slow: a quarter of a millisecond for each. */
export const noteHash = (): Hash => (notes ??= hashOf((left, right) => bytesOf(node(numberOf(left), numberOf(right)))))
/** Of sealed notes and of nullifiers. */
export const plainHash = (): Hash => (others ??= hashOf((left, right) => digest('node', left, right)))

/** What stands in the second log for a sealed note. */
export const sealedLeaf = (sealed: Uint8Array): Uint8Array => digest('o', sealed)

/** All that adding leaves needs: their number, and one open node for each level. */
export interface Edge {
  size: number
  open: readonly Uint8Array[]
}
export const NO_EDGE: Edge = { size: 0, open: [] }

export function grow(hash: Hash, edge: Edge, leaves: readonly Uint8Array[]): Edge {
  if (!leaves.length) return edge
  let { size } = edge
  const { open } = edge
  const next = Array.from({ length: DEPTH }, (_, level) => open[level] ?? hash.empty[level]!)
  for (const leaf of leaves) {
    let above = leaf
    let level = 0
    // A set bit: the node on the left is whole, and the new one completes the pair.
    for (; Math.floor(size / 2 ** level) % 2; level++) above = hash.join(next[level]!, above)
    next[level] = above
    size++
  }
  return { size, open: next }
}

export function rootOf(hash: Hash, edge: Edge): Uint8Array {
  const known = hash.roots.get(edge)
  if (known) return known
  const { size, open } = edge
  let above = hash.empty[0]!
  for (let level = 0; level < DEPTH; level++) {
    above = Math.floor(size / 2 ** level) % 2 ? hash.join(open[level]!, above) : hash.join(above, hash.empty[level]!)
  }
  hash.roots.set(edge, above)
  return above
}

/** The root above part `at` of the leaves, `2 ** level` of them, as far as they are there. */
export function rootWithin(hash: Hash, leaves: readonly Uint8Array[], level: number): Uint8Array {
  let row = leaves
  for (let i = 0; i < level; i++) {
    row = Array.from({ length: Math.ceil(row.length / 2) }, (_, at) => hash.join(row[2 * at]!, row[2 * at + 1] ?? hash.empty[i]!))
  }
  return row[0] ?? hash.empty[level]!
}

export const isZero = (leaf: Uint8Array): boolean => bytesEq(leaf, new Uint8Array(leaf.length))

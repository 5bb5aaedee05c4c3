/**
 * Names whose keys begin with the same two bytes: one byte string, 64 bytes for each, in the order of their keys. Whoever claims a
 * name can choose where it stands. So where many stand together the next bits of their keys part them, and a proof shows few
 * names, however many somebody laid beside the one that is looked up.
 */
import { gConcat } from '../base/bytes.ts'
import { digest } from './hashes.ts'

const LEAF = 64
/** More than so many are parted. */
const TOGETHER = 64
/** Bits that all keys of a bucket share. */
export const LEVELS = 16

export interface Leaf {
  mapKey: Uint8Array
  /** Of the name's state. */
  hash: Uint8Array
}

export const node = (left: Uint8Array, right: Uint8Array): Uint8Array => digest('node', left, right)
export const bitOf = (key: Uint8Array, at: number): number => (key[at >> 3]! >> (7 - (at & 7))) & 1

export function compareKeys(a: Uint8Array, b: Uint8Array): number {
  for (let i = 0; i < 32; i++) if (a[i] !== b[i]) return a[i]! - b[i]!
  return 0
}

export function packLeaves(leaves: readonly Leaf[]): Uint8Array {
  const bucket = new Uint8Array(leaves.length * LEAF)
  leaves.forEach(({ mapKey, hash }, i) => {
    bucket.set(mapKey, i * LEAF)
    bucket.set(hash, i * LEAF + 32)
  })
  return bucket
}

export const leavesIn = (bucket: Uint8Array): Leaf[] => Array.from({ length: bucket.length / LEAF }, (_, i) => leafAt(bucket, i))
export const countIn = (bucket: Uint8Array): number => bucket.length / LEAF

const leafAt = (bucket: Uint8Array, i: number): Leaf =>
  ({ mapKey: bucket.subarray(i * LEAF, i * LEAF + 32), hash: bucket.subarray(i * LEAF + 32, i * LEAF + LEAF) })

export const areSorted = (bucket: Uint8Array): boolean => {
  for (let at = LEAF; at < bucket.length; at += LEAF) if (compareKeys(bucket.subarray(at - LEAF), bucket.subarray(at)) >= 0) return false
  return bucket.length % LEAF === 0
}

/** The first leaf that passes, where all behind one that does pass too. */
function firstIn(bucket: Uint8Array, passes: (mapKey: Uint8Array) => boolean): number {
  let [from, to] = [0, countIn(bucket)]
  while (from < to) {
    const middle = (from + to) >> 1
    if (passes(bucket.subarray(middle * LEAF, middle * LEAF + 32))) to = middle
    else from = middle + 1
  }
  return from
}

/** The same bucket with these leaves, in place of older ones of the same names. */
export function withLeaves(bucket: Uint8Array, news: readonly Leaf[]): Uint8Array {
  const parts: Uint8Array[] = []
  let done = 0
  for (const leaf of [...news].sort((a, b) => compareKeys(a.mapKey, b.mapKey))) {
    const at = firstIn(bucket, (mapKey) => compareKeys(mapKey, leaf.mapKey) >= 0)
    parts.push(bucket.subarray(done * LEAF, at * LEAF), leaf.mapKey, leaf.hash)
    const isKnown = at < countIn(bucket) && compareKeys(bucket.subarray(at * LEAF), leaf.mapKey) === 0
    done = isKnown ? at + 1 : at
  }
  return gConcat(...parts, bucket.subarray(done * LEAF))
}

function halves(bucket: Uint8Array, level: number): [Uint8Array, Uint8Array] {
  const cut = firstIn(bucket, (mapKey) => bitOf(mapKey, level) === 1) * LEAF
  return [bucket.subarray(0, cut), bucket.subarray(cut)]
}

export function bucketHash(bucket: Uint8Array, level = LEVELS): Uint8Array {
  if (countIn(bucket) <= TOGETHER) return digest('bucket', bucket)
  const [left, right] = halves(bucket, level)
  return node(bucketHash(left, level + 1), bucketHash(right, level + 1))
}

/** The names that stand together with this one, and the hashes beside their way up to the bucket. */
export function partAround(bucket: Uint8Array, mapKey: Uint8Array): { leaves: Leaf[]; path: Uint8Array } {
  const path: Uint8Array[] = []
  let part = bucket
  for (let level = LEVELS; countIn(part) > TOGETHER; level++) {
    const both = halves(part, level)
    const side = bitOf(mapKey, level)
    path.unshift(bucketHash(both[1 - side]!, level + 1))
    part = both[side]!
  }
  return { leaves: leavesIn(part), path: gConcat(...path) }
}

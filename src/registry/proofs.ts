/**
 * What is proven by a block: that enough signers stand behind it, and what its root says of one name. Names lie in 65,536
 * buckets by the first two bytes of their key; a proof is all that stands together there, and the hashes beside the way up, so it
 * also shows what is not there.
 */
import { bytesEq, gConcat } from '../base/bytes.ts'
import { ed25519Verify } from '../core/index.ts'
import type { Row } from '../wire/names/index.ts'
import { areSorted, bitOf, bucketHash, LEVELS, node, packLeaves, partAround, type Leaf } from './buckets.ts'
import { digest } from './hashes.ts'
import { demand } from './refusal.ts'

const BUCKETS = 2 ** LEVELS
const NO_NAMES = new Uint8Array(0)
const ROW = 2 ** (LEVELS / 2)

export const stateHash = (state: Uint8Array): Uint8Array => digest('name', state)
export const bucketOf = (mapKey: Uint8Array): number => mapKey[0]! * 256 + mapKey[1]!

/** Raises unless those that stand together with `mapKey` under this root are just these leaves. Gives what stands there of the name, if any. */
export function checkBucket(root: Uint8Array, mapKey: Uint8Array, leaves: readonly Leaf[], path: Uint8Array): Uint8Array | undefined {
  const levels = path.length / 32
  const isBeside = (leaf: Leaf): boolean => Array.from({ length: levels }, (_, at) => at).every((at) => bitOf(leaf.mapKey, at) === bitOf(mapKey, at))
  const bucket = packLeaves(leaves)
  demand(levels >= LEVELS && levels <= 256 && areSorted(bucket) && leaves.every(isBeside), 'lookup', 'Path')
  let hash = digest('bucket', bucket)
  for (let level = levels - 1, at = 0; level >= 0; level--, at += 32) {
    const beside = path.subarray(at, at + 32)
    hash = bitOf(mapKey, level) ? node(beside, hash) : node(hash, beside)
  }
  demand(bytesEq(hash, root), 'lookup', 'Path')
  return leaves.find((leaf) => bytesEq(leaf.mapKey, mapKey))?.hash
}

/** What stands above such a row. */
export function aboveRow(row: Uint8Array): Uint8Array {
  let hashes = Array.from({ length: ROW }, (_, i) => row.subarray(i * 32, i * 32 + 32))
  while (hashes.length > 1) hashes = hashes.flatMap((hash, i) => (i % 2 ? [] : [node(hash, hashes[i + 1]!)]))
  return hashes[0]!
}

/** Of a registry without a name. */
export function emptyRoot(): Uint8Array {
  let hash = bucketHash(NO_NAMES)
  for (let level = 0; level < LEVELS; level++) hash = node(hash, hash)
  return hash
}

/** The tree as a relay keeps it: the hashes alone, 4 MB whatever the number of names. */
export class NamesTree {
  /** Level 0 are the buckets; node i of a level stands at its offset plus i. */
  readonly #nodes = new Uint8Array(32 * (2 * BUCKETS - 1))

  constructor() {
    let hash = bucketHash(NO_NAMES)
    for (let level = 0; level <= LEVELS; level++) {
      const [from, end] = [this.#at(level, 0), this.#at(level, BUCKETS >> level)]
      this.#nodes.set(hash, from)
      for (let size = 32; size < end - from; size *= 2) this.#nodes.copyWithin(from + size, from, from + size)
      hash = node(hash, hash)
    }
  }

  get root(): Uint8Array {
    return this.#nodes.slice(this.#at(LEVELS, 0))
  }

  /** Several buckets at once, since each changes the root. */
  set(buckets: ReadonlyMap<number, Uint8Array>): void {
    let above = new Set<number>()
    for (const [bucket, names] of buckets) {
      this.#nodes.set(bucketHash(names), this.#at(0, bucket))
      above.add(bucket >> 1)
    }
    for (let level = 1; level <= LEVELS; level++) {
      for (const i of above) this.#nodes.set(node(this.#read(level - 1, i * 2), this.#read(level - 1, i * 2 + 1)), this.#at(level, i))
      above = new Set([...above].map((i) => i >> 1))
    }
  }

  /** What proves a name, there or not. `names`: its whole bucket. */
  proof(mapKey: Uint8Array, names: Uint8Array): { bucket: Leaf[]; path: Uint8Array } {
    const { leaves, path } = partAround(names, mapKey)
    return { bucket: leaves, path: gConcat(path, this.path(bucketOf(mapKey))) }
  }

  path(bucket: number): Uint8Array {
    return gConcat(...Array.from({ length: LEVELS }, (_, level) => this.#read(level, (bucket >> level) ^ 1)))
  }

  /** 256 hashes: those half-way up, or the buckets below one of them. Whoever has another tree finds out where they differ. */
  row(group?: number): Uint8Array {
    const at = group === undefined ? this.#at(LEVELS / 2, 0) : this.#at(0, group * ROW)
    return this.#nodes.slice(at, at + ROW * 32)
  }

  copy(): NamesTree {
    const copy = new NamesTree()
    copy.#nodes.set(this.#nodes)
    return copy
  }

  #at(level: number, i: number): number {
    return 32 * (2 * BUCKETS - (2 * BUCKETS >> level) + i)
  }
  #read(level: number, i: number): Uint8Array {
    const at = this.#at(level, i)
    return this.#nodes.subarray(at, at + 32)
  }
}

// Signers

export const weightOf = (rows: readonly Row[]): number => rows.reduce((sum, { weight }) => sum + weight, 0)
/** What counts as "enough" everywhere: votes, certificates, changes of the table. */
export const isEnough = (weight: number, of: number): boolean => weight * 100 > of * 67

/** What a signer puts its name to, once a block is final. */
export const sealStatement = (id: Uint8Array): Uint8Array => digest('seal', id)

export function writeCertificate(rows: readonly Row[], signatures: ReadonlyMap<number, Uint8Array>): Uint8Array {
  const bits = new Uint8Array(Math.ceil(rows.length / 8))
  const signers = [...signatures.keys()].sort((a, b) => a - b)
  for (const i of signers) bits[i >> 3]! |= 0x80 >> (i & 7)
  return gConcat(bits, ...signers.map((i) => signatures.get(i)!))
}

export interface Signed {
  signers: number
  weight: number
}

/** Raises unless signers of enough weight of this table stand behind the block. */
export function checkCertificate(area: string, rows: readonly Row[], id: Uint8Array, certificate: Uint8Array): Signed {
  const start = Math.ceil(rows.length / 8)
  const signers = rows.flatMap((row, i) => (certificate[i >> 3]! & (0x80 >> (i & 7)) ? [row] : []))
  const used = certificate.subarray(0, start).reduce((sum, byte) => sum + bitsOf(byte), 0)
  demand(certificate.length === start + signers.length * 64 && used === signers.length, area, 'Certificate')
  const weight = weightOf(signers)
  demand(isEnough(weight, weightOf(rows)), area, 'Weight')
  const statement = sealStatement(id)
  const isSigned = signers.every(({ voteKey }, i) => ed25519Verify(voteKey, certificate.subarray(start + i * 64, start + i * 64 + 64), statement))
  demand(isSigned, area, 'Signature')
  return { signers: signers.length, weight }
}

function bitsOf(byte: number): number {
  let many = 0
  for (; byte; byte &= byte - 1) many++
  return many
}

/** Lists that a block holds the root of: trees as deep as today's logs of money, whose free places hold zeros. */
import { gConcat } from '../../../base/bytes.ts'
import { DEPTH, grow, NO_EDGE, plainHash, rootOf, rootWithin } from '../../../registry/money/index.ts'

export const LEVELS = DEPTH

export const rootOver = (leaves: readonly Uint8Array[]): Uint8Array => rootOf(plainHash(), grow(plainHash(), NO_EDGE, leaves))

/** The root above part `at` of the leaves, `2 ** level` of them. */
const above = (leaves: readonly Uint8Array[], level: number, at: number): Uint8Array =>
  rootWithin(plainHash(), leaves.slice(at * 2 ** level, (at + 1) * 2 ** level), level)

/** What stands beside the way from one such part up to the root above `top` levels. */
export function pathFrom(leaves: readonly Uint8Array[], level: number, at: number, top = LEVELS): Uint8Array {
  const beside: Uint8Array[] = []
  for (; level < top; level++, at = Math.floor(at / 2)) beside.push(above(leaves, level, at % 2 ? at - 1 : at + 1))
  return gConcat(...beside)
}

/** The root at the end of that way. */
export function climb(node: Uint8Array, at: number, path: Uint8Array): Uint8Array {
  const { join } = plainHash()
  for (let level = 0; level < path.length / 32; level++, at = Math.floor(at / 2)) {
    const beside = path.subarray(level * 32, level * 32 + 32)
    node = at % 2 ? join(beside, node) : join(node, beside)
  }
  return node
}

/** Of a part that is at hand as a whole. */
export const rootOfPart = (leaves: readonly Uint8Array[], level: number): Uint8Array => rootWithin(plainHash(), leaves, level)

export const leavesIn = (bytes: Uint8Array): Uint8Array[] =>
  Array.from({ length: bytes.length / 32 }, (_, i) => bytes.subarray(i * 32, i * 32 + 32))

/** A key in shares, of which any `need` give it back and fewer tell nothing: each byte apart, over the field of 256 elements. */
import { randomBytes } from '../core/index.ts'

const EXP = new Uint8Array(510)
const LOG = new Uint8Array(256)
for (let i = 0, x = 1; i < 255; i++) {
  EXP[i] = EXP[i + 255] = x
  LOG[x] = i
  // Times 3, which generates the field of AES.
  x ^= (x << 1) ^ (x & 0x80 ? 0x11b : 0)
}
const times = (a: number, b: number): number => (a && b ? EXP[LOG[a]! + LOG[b]!]! : 0)
const over = (a: number, b: number): number => (a ? EXP[LOG[a]! + 255 - LOG[b]!]! : 0)

/** Share i belongs to the place i + 1. */
export function splitKey(key: Uint8Array, need: number, count: number): Uint8Array[] {
  if (need < 1 || need > count || count > 255) throw new RangeError('shares that cannot be made')
  const factors = Array.from({ length: need - 1 }, () => randomBytes(key.length))
  const shares = Array.from({ length: count }, (_, i) =>
    key.map((byte, at) => factors.reduceRight((sum, factor) => times(sum ^ factor[at]!, i + 1), 0) ^ byte))
  for (const factor of factors) factor.fill(0)
  return shares
}

/** From `need` shares of different places. Too few, or false ones, give another key: whoever asks holds its hash. */
export function joinKey(shares: ReadonlyMap<number, Uint8Array>): Uint8Array {
  const [first] = shares.values()
  const key = new Uint8Array(first?.length ?? 0)
  for (const [place, share] of shares) {
    let part = 1
    for (const other of shares.keys()) if (other !== place) part = times(part, over(other + 1, (other + 1) ^ (place + 1)))
    for (let at = 0; at < key.length; at++) key[at]! ^= times(share[at]!, part)
  }
  return key
}

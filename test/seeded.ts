/** Chance that can be repeated: every run draws a new seed, a failure names it, and SEED=… plays it again. */

export interface Chance {
  /** A whole number below `limit`. */
  below(limit: number): number
  bytes(length: number): Uint8Array
}

export function seeded(work: (chance: Chance) => void): void {
  const seed = Number(process.env.SEED) || Date.now() >>> 0
  try {
    work(chanceFrom(seed))
  } catch (error) {
    throw new Error(`failed with SEED=${seed}`, { cause: error })
  }
}

export function chanceFrom(seed: number): Chance {
  let state = seed
  const next = () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return (mixed ^ (mixed >>> 14)) >>> 0
  }
  const below = (limit: number) => Math.floor((next() / 2 ** 32) * limit)
  return { below, bytes: (length) => Uint8Array.from({ length }, () => below(256)) }
}

/** Bytes as a hostile sender would make them from good ones: cut, grown, or with lengths, tags and contents changed. */
export function damaged(good: Uint8Array, chance: Chance): Uint8Array {
  const bytes = good.slice(0, chance.below(4) ? good.length : chance.below(good.length + 1))
  for (let changes = chance.below(4); changes > 0 && bytes.length; changes--) {
    const edge = [0, 1, 2, 0x7f, 0x80, 0xff][chance.below(6)]!
    // Lengths and tags stand mostly in front.
    const at = chance.below(chance.below(2) ? bytes.length : Math.min(bytes.length, 64))
    bytes[at] = chance.below(2) ? edge : chance.below(256)
  }
  return bytes
}

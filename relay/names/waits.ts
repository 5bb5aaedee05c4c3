import { T0, type Hold } from '../../src/registry/index.ts'

const MOST_S = 40 * 86_400

/** Seconds until a thing goes on, as its sender asked: at random around a mean, or until a moment. */
export function waitOf({ kind, a, b }: Hold, now: number, chance: () => number): number {
  if (kind === 4) return Math.min(Math.max(0, a + T0 - now), MOST_S)
  const [mean, most] = kind === 1 ? [a, b] : kind === 2 || kind === 3 ? [20, 60] : [0, 0]
  return Math.floor(Math.min(most, MOST_S, -Math.log(1 - chance()) * mean))
}

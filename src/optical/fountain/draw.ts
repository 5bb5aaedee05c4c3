/**
 * Which blocks a frame carries. Both ends work it out from the frame's number alone, so every step here is part of the
 * format: the order of the draws, the rounding, and what fills up a set that the draws left short.
 */

/** Numbers from 0 up to 1, the same on every device. */
export function mulberry32(seed: number): () => number {
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/**
 * How likely a frame joins at most d blocks, for d from 0 to K. Mostly few, so that some can always be read at once, and
 * now and then many, so that no block stays without a frame.
 */
export function robustSolitonCdf(K: number, c = 0.1, delta = 0.5): Float64Array {
  if (K <= 1) return Float64Array.of(0, 1)
  const R = c * Math.log(K / delta) * Math.sqrt(K)
  const weights = new Float64Array(K + 1)
  weights[1] = 1 / K
  for (let d = 2; d <= K; d++) weights[d] = 1 / (d * (d - 1))
  const spike = Math.max(1, Math.floor(K / R))
  for (let d = 1; d < spike && d <= K; d++) weights[d]! += R / (d * K)
  if (spike <= K) weights[spike]! += (R * Math.log(R / delta)) / K

  const sum = weights.reduce((total, weight) => total + weight, 0)
  let reached = 0
  const cdf = weights.map((weight) => (reached += weight / sum))
  cdf[K] = 1 // Rounding must leave no gap below it.
  return cdf
}

/** The smallest d that the draw does not exceed. */
function degreeOf(draw: number, cdf: Float64Array): number {
  let low = 1
  let high = cdf.length - 1
  while (low < high) {
    const middle = (low + high) >> 1
    if (draw <= cdf[middle]!) high = middle
    else low = middle + 1
  }
  return low
}

/** The first K frames carry one block each: whoever misses none is done after them. */
export function indicesFor(seed: number, K: number, cdf: Float64Array): Set<number> {
  if (seed < K) return new Set([seed])
  const draw = mulberry32(seed)
  const degree = degreeOf(draw(), cdf)
  const chosen = new Set<number>()
  for (let left = 8 * degree + 16; left > 0 && chosen.size < degree; left--) chosen.add(Math.floor(draw() * K) % K)
  for (let block = 0; chosen.size < degree; block++) chosen.add(block)
  return chosen
}

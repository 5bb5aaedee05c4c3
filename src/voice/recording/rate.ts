/** Follows a stream of samples at another rate, run by run, without a seam. */
export function resampler(from: number, to: number): (run: Float32Array) => Float32Array {
  if (from === to) return (run) => run
  const step = from / to
  /** Counted from the start of the run; below 0 lies the end of the one before. */
  let at = 0
  let last = 0
  return (run) => {
    const out = new Float32Array(Math.max(0, Math.ceil((run.length - 1 - at) / step)))
    for (let i = 0; i < out.length; i++, at += step) {
      const before = Math.floor(at)
      const here = before < 0 ? last : run[before]!
      out[i] = here + (run[before + 1]! - here) * (at - before)
    }
    at -= run.length
    last = run.at(-1) ?? last
    return out
  }
}

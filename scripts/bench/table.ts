/** One form for every figure of `npm run bench`: what was measured, what came of it, and what to compare it with. */

export const heading = (title: string): void => console.log(`\n${title}`)

export const row = (name: string, figure: string, beside = ''): void =>
  console.log(`  ${name.padEnd(56)}${figure.padStart(11)}   ${beside}`.trimEnd())

export const ms = (time: number): string => `${time < 10 ? time.toFixed(2) : time.toFixed(0)} ms`
export const seconds = (time: number): string => `${(time / 1000).toFixed(1)} s`

/** The value that this share of all values does not exceed. */
export function quantile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((a, b) => a - b)
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))]!
}
export const median = (values: readonly number[]): number => quantile(values, 0.5)

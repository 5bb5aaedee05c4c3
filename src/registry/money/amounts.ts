/** Money as people read and type it: "1,50" is one V and a half, 1,500,000 millionths. */
const V = 1_000_000

export const amountText = (v: number): string => (v / V).toFixed(2).replace('.', ',')

/** Nothing for what is no amount. */
export function readAmount(text: string): number | undefined {
  const [, whole, part = ''] = /^(\d{1,12})(?:,(\d{1,6}))?$/.exec(text.trim()) ?? []
  if (!whole) return undefined
  const v = Number(whole) * V + Number(part.padEnd(6, '0'))
  return Number.isSafeInteger(v) ? v : undefined
}

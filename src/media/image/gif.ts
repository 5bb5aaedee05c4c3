/** The blocks of a GIF, as far as it takes to step over them. */
export const colorTable = (packed: number): number => (packed & 0x80 ? 3 * 2 ** ((packed & 7) + 1) : 0)

export function skipSubBlocks(b: Uint8Array, at: number): number {
  while (b[at]) at += 1 + b[at]!
  return at + 1
}

import { grind } from './binding.ts'

/** The number, as 8 bytes, that gives a statement so many bits of work; nothing when none of `tries` from `start` on does. */
export function work_grind(statement: Uint8Array, bits: number, start: number, tries: number): Uint8Array | undefined {
  const number = grind(statement, bits, start, tries)
  if (number < 0) return undefined
  const found = new Uint8Array(8)
  new DataView(found.buffer).setBigUint64(0, BigInt(number))
  return found
}

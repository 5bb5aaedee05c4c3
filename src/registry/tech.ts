/** What a network's first block says of its pace. */
import type { Genesis } from '../wire/names/index.ts'
import { NET } from './hashes.ts'

const SIZE = 82
const GRID_AT = 33

export function writeTech(gridS: number): Uint8Array {
  const bytes = new Uint8Array(SIZE)
  bytes.set([1, NET])
  new DataView(bytes.buffer).setUint16(GRID_AT, gridS)
  return bytes
}

/** Seconds between the points that wallets look at. */
export const gridOf = ({ tech }: Pick<Genesis, 'tech'>): number => new DataView(tech.buffer, tech.byteOffset).getUint16(GRID_AT)

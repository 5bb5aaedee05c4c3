/** Eight shards of data and four of parity: any eight of the twelve, but for ten unlucky choices, give the data back. */

export const DATA_SHARDS = 8
export const PARITY_SHARDS = 4
export const TOTAL_SHARDS = DATA_SHARDS + PARITY_SHARDS
export const SHARD_SIZE = 51
export const DATA_BYTES = DATA_SHARDS * SHARD_SIZE

export interface Shard {
  index: number
  bytes: Uint8Array
}

/** Powers of 2 in the field of 256, twice over, so that a product needs no division. */
const GF_EXP = new Uint8Array(510)
const GF_LOG = new Uint8Array(256)
for (let i = 0, value = 1; i < 255; i++) {
  GF_EXP[i] = GF_EXP[i + 255] = value
  GF_LOG[value] = i
  value = (value << 1) ^ (value & 0x80 ? 0x11d : 0)
}

export const gfMul = (a: number, b: number): number => (a && b ? GF_EXP[GF_LOG[a]! + GF_LOG[b]!]! : 0)

function gfDiv(a: number, b: number): number {
  if (!b) throw new Error('ZCC1: gf div0')
  return a ? GF_EXP[GF_LOG[a]! - GF_LOG[b]! + 255]! : 0
}

function addScaled(into: Uint8Array, row: Uint8Array, factor: number): void {
  for (let at = 0; at < into.length; at++) into[at]! ^= gfMul(row[at]!, factor)
}

/** Null for a matrix that has no inverse. */
function gfInvert(matrix: readonly Uint8Array[]): Uint8Array[] | null {
  const size = matrix.length
  // Each row with its part of the identity beside it.
  const rows = matrix.map((row, at) => {
    const wide = new Uint8Array(2 * size)
    wide.set(row)
    wide[size + at] = 1
    return wide
  })
  for (let column = 0; column < size; column++) {
    const pivot = rows.findIndex((row, at) => at >= column && row[column])
    if (pivot < 0) return null
    ;[rows[column], rows[pivot]] = [rows[pivot]!, rows[column]!]
    const lead = rows[column]!
    const scale = gfDiv(1, lead[column]!)
    lead.forEach((value, at) => { lead[at] = gfMul(value, scale) })
    for (const row of rows) if (row !== lead) addScaled(row, lead, row[column]!)
  }
  return rows.map((row) => row.slice(size))
}

/** What each data shard adds to this one. */
function recipe(index: number): Uint8Array {
  const row = new Uint8Array(DATA_SHARDS)
  if (index < DATA_SHARDS) {
    row[index] = 1
    return row
  }
  for (let at = 0, power = 1; at < DATA_SHARDS; at++, power = gfMul(power, index - DATA_SHARDS + 1)) row[at] = power
  return row
}

function combine(recipe: Uint8Array, shards: readonly Uint8Array[]): Uint8Array {
  const out = new Uint8Array(SHARD_SIZE)
  shards.forEach((shard, at) => addScaled(out, shard, recipe[at]!))
  return out
}

export function rsEncode(dataShards: readonly Uint8Array[]): Uint8Array[] {
  if (dataShards.length !== DATA_SHARDS) throw new Error('ZCC1: need 8 data shards')
  if (dataShards.some((shard) => shard.length !== SHARD_SIZE)) throw new Error('ZCC1: bad shard size')
  return Array.from({ length: PARITY_SHARDS }, (_, parity) => combine(recipe(DATA_SHARDS + parity), dataShards))
}

/** The data from the first eight usable shards; null when there are fewer, or when just these eight do not determine it. */
export function rsDecode(shards: readonly Shard[]): Uint8Array | null {
  const taken = new Map<number, Uint8Array>()
  for (const { index, bytes } of shards) {
    const usable = Number.isInteger(index) && index >= 0 && index < TOTAL_SHARDS && bytes?.length === SHARD_SIZE
    if (usable && taken.size < DATA_SHARDS && !taken.has(index)) taken.set(index, bytes)
  }
  const inverse = taken.size === DATA_SHARDS ? gfInvert([...taken.keys()].map(recipe)) : null
  if (!inverse) return null
  const data = new Uint8Array(DATA_BYTES)
  inverse.forEach((row, at) => data.set(combine(row, [...taken.values()]), at * SHARD_SIZE))
  return data
}

/** The registry's four lists of vouchers. They are read in whole tiles, and all of them: nobody is ever asked about one note. */
import { bytesEq, gConcat } from '../../../base/bytes.ts'
import { Refusal } from '../../../registry/index.ts'
import { encode } from '../../../wire/index.ts'
import type { Pin } from './chain.ts'
import { conversionsAnswer, ownQuery, SET, setsAnswer, TILE, whole, type SetNumber } from './layouts.ts'
import { climb, leavesIn, pathFrom, rootOfPart, rootOver } from './trees.ts'

/** Of a whole tile above its leaves. */
const LEVEL = 8

export function headOf({ facts }: Pin, set: SetNumber): { size: number; root: Uint8Array } {
  return set === SET.notes ? facts.notes : set === SET.spent ? facts.spent : set === SET.coins ? facts.coins : facts.converted
}

export const askTiles = (set: SetNumber, from: number, count: number): Uint8Array => encode(ownQuery, { kind: 'Sets', set, from, count })

/** The leaves from tile `from` on, each tile proven: at least one, and perhaps fewer than were asked for. */
export function readTiles(pin: Pin, set: SetNumber, from: number, answer: Uint8Array): { leaves: Uint8Array; tiles: number } {
  const told = whole(setsAnswer, answer, 'tiles')
  if (!bytesEq(told.block, pin.id)) throw new Refusal('tiles', 'Mismatch')
  if (told.set !== set) throw new Refusal('tiles', 'Set')
  if (told.from !== from || !told.tiles.length) throw new Refusal('tiles', 'Range')
  const { size, root } = headOf(pin, set)
  for (const [i, { leaves, path }] of told.tiles.entries()) {
    const due = Math.min(TILE, size - (from + i) * TILE)
    const isTrue = leaves.length === due * 32 && bytesEq(climb(rootOfPart(leavesIn(leaves), LEVEL), from + i, path), root)
    if (!isTrue) throw new Refusal('tiles', 'BadProof')
  }
  return { leaves: gConcat(...told.tiles.map(({ leaves }) => leaves)), tiles: told.tiles.length }
}

export function checkSet(pin: Pin, set: SetNumber, leaves: Uint8Array): void {
  const { size, root } = headOf(pin, set)
  if (leaves.length !== size * 32 || !bytesEq(rootOver(leavesIn(leaves)), root)) throw new Refusal('tiles', 'Root')
}

/** For whoever keeps the lists: as many of the tiles as fit an answer. */
export function tellTiles(block: Uint8Array, set: number, leaves: readonly Uint8Array[], from: number, count: number): Uint8Array {
  const last = Math.ceil(leaves.length / TILE)
  const tiles = Array.from({ length: Math.max(0, Math.min(count, MOST_TILES, last - from)) }, (_, i) => ({
    leaves: gConcat(...leaves.slice((from + i) * TILE, (from + i + 1) * TILE)), path: pathFrom(leaves, LEVEL, from + i),
  }))
  return encode(setsAnswer, { block, set, from, tiles })
}
const MOST_TILES = 6

export const askConversions = (): Uint8Array => encode(ownQuery, { kind: 'Conversions' })
/** Coins that somebody is turning into notes, if the relay tells the truth: nothing proves it. */
export const readConversions = (answer: Uint8Array): Uint8Array[] => whole(conversionsAnswer, answer, 'conv').coins

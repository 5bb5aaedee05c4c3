/**
 * The network's relays. A client reads a few rows of their list, at places that follow from a secret of its own: whoever answers
 * cannot tell two clients apart by what they ask, nor steer them to friends.
 */
import { bytesEq } from '../../../base/bytes.ts'
import { digest, Refusal } from '../../../registry/index.ts'
import { encode } from '../../../wire/index.ts'
import { ask, place, relaysAnswer, relaysQuestion, whole, type Place } from './layouts.ts'
import type { Pin } from './chain.ts'
import { climb, pathFrom, rootOfPart } from './trees.ts'

/** 4,096 rows. */
const LEVELS = 12
/** Enough to choose from by operator. */
const SAMPLE = 16

const leafOf = (one: Place): Uint8Array => digest('first/relay', encode(place, one))
export const directoryRoot = (relays: readonly Place[]): Uint8Array => rootOfPart(relays.map(leafOf), LEVELS)

/** The same secret always reads the same rows. */
export function placesFor(secret: Uint8Array, root: Uint8Array, size: number): number[] {
  if (size <= SAMPLE) return Array.from({ length: size }, (_, i) => i)
  const drawn = new Set<number>()
  for (let i = 0; drawn.size < SAMPLE; i++) {
    const { buffer } = digest('first/sample', secret, root, Uint8Array.of(i >> 8, i & 255)).slice()
    drawn.add(new DataView(buffer).getUint32(0) % size)
  }
  return [...drawn].sort((a, b) => a - b)
}

export const askRelays = ({ block: { table } }: Pin, places: readonly number[]): Uint8Array => ask(relaysQuestion, { root: table, places: [...places] })

/** All or nothing: one row that does not belong there is a lie of whoever answered. */
export function readRelays({ block: { table } }: Pin, places: readonly number[], answer: Uint8Array): Place[] {
  const { rows } = whole(relaysAnswer, answer.slice(), 'dir')
  const isTrue = rows.length === places.length
    && rows.every(({ at, place: one, path }, i) => at === places[i] && bytesEq(climb(leafOf(one), at, path), table))
  if (!isTrue) throw new Refusal('dir', 'BadProof')
  return rows.map(({ place: one }) => one)
}

/** For whoever keeps the list. */
export function tellRelays(relays: readonly Place[], places: readonly number[]): Uint8Array {
  const leaves = relays.map(leafOf)
  return ask(relaysAnswer, { rows: places.flatMap((at) => (relays[at] ? [{ at, place: relays[at], path: pathFrom(leaves, 0, at, LEVELS) }] : [])) })
}


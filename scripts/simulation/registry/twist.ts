/**
 * Changes words as their own layouts allow: one field is another one, as large as it may be, taken from elsewhere, or no text at all.
 * Nothing here knows what a word means, so a new one is attacked as soon as it has a layout.
 */
import { MAX_BODY } from '../../../relay/links/messages.ts'
import * as words from '../../../relay/names/messages.ts'
import { bytesEq } from '../../../src/base/bytes.ts'
import { encode, type Field } from '../../../src/wire/index.ts'
import * as layouts from '../../../src/wire/names/index.ts'
import type { Chance } from '../clock.ts'

interface Layout {
  read(bytes: Uint8Array): unknown
  write(value: never): Uint8Array
}

const isField = (value: unknown): value is Field<unknown> => typeof value === 'object' && value !== null && 'least' in value && 'read' in value
const LAYOUTS: readonly Layout[] = [
  { read: words.readMessage, write: words.writeMessage },
  ...[words, layouts, layouts.BODY].flatMap((room) => Object.values(room)).filter(isField).map((field): Layout => ({
    read: (bytes) => layouts.decodeWhole(field, bytes), write: (value) => encode(field, value),
  })),
]

interface Reading {
  layout: Layout
  value: object
}

/** One place in a value, and what stands there. */
type Place = { holder: Record<string, unknown>; name: string }

/** Too short to be worth a look for a layout within. */
const LEAST_NESTED = 40
const MOST_SEEN = 500
/** Numbers that layouts end with, and more: the largest that fits is taken. */
const SIZES = [70_000, 60_000, 16_800, 8192, 4096, 2048, 500, 300, 255, 200, 150, 128, 64, 33]
const LENGTH_SIZE = 4
const MOST_CHANGED = 12
/** Stands for bytes that are no text until the value is written. */
const MARK = '\u0001'

export class Twister {
  /** By their length, from whoever spoke. */
  readonly #seen = new Map<number, Uint8Array[]>()

  /** What can be put where something of the same size belongs. */
  learn(bytes: Uint8Array): void {
    const [first] = readingsOf(bytes)
    if (!first) return
    for (const { holder, name } of placesIn(first.value)) {
      const value = holder[name]
      if (!(value instanceof Uint8Array) || value.length > 20_000) continue
      const seen = this.#seen.get(value.length) ?? []
      seen.push(value.slice())
      if (seen.length > MOST_SEEN) seen.shift()
      this.#seen.set(value.length, seen)
    }
  }

  /** The same chance makes the same of bytes that are alike. */
  twist(bytes: Uint8Array, chance: Chance): Uint8Array {
    const other = this.#twistOnce(bytes, chance)
    return chance.oneIn(6) ? this.#twistOnce(other, chance) : other
  }

  #twistOnce(bytes: Uint8Array, chance: Chance): Uint8Array {
    const readings = readingsOf(bytes, chance.oneIn(6))
    if (!readings.length) return this.#garble(bytes, chance)
    const { layout, value } = chance.pick(readings)
    // What a layout takes as a whole would be looked at again and again.
    const places = placesIn(value).filter(({ holder, name }) => isLeaf(holder[name]) && sizeOf({ holder, name }) < bytes.length)
    if (!places.length) return this.#garble(bytes, chance)
    // A word may have twenty numbers, and one text.
    const kinds = new Set(places.map(kindOf))
    const isText = kinds.has('string') && !chance.oneIn(3)
    const kind = isText ? 'string' : chance.pick([...kinds])
    const alike = !isText && chance.oneIn(2) ? places : places.filter((place) => kindOf(place) === kind)
    // What is long has more in it.
    const { holder, name } = chance.oneIn(2) ? alike.reduce((a, b) => (sizeOf(b) > sizeOf(a) ? b : a)) : chance.pick(alike)
    const before = holder[name]
    for (const other of this.#others(before, chance)) {
      holder[name] = other
      try {
        return spoilt(layout.write(value as never), other)
      } catch {
        // It does not fit there.
      }
    }
    return bytes
  }

  /** The first one that fits is taken. */
  #others(value: unknown, chance: Chance): unknown[] {
    if (typeof value === 'boolean') return [!value]
    if (typeof value === 'number') {
      const near = value + chance.pick([1, -1, 5, -5, 30, 3600, 604_800])
      return [chance.pick([near, near, 0, 255, 2 ** 16 - 1, 2 ** 32 - 1, 2 ** 48]), value + 1, 0]
    }
    if (typeof value === 'string') return SIZES.slice(chance.whole(SIZES.length)).map((size) => (chance.oneIn(4) ? 'a' : MARK).repeat(size))
    if (Array.isArray(value)) return this.#lists(value, chance)
    if (!(value instanceof Uint8Array)) return []
    if (value.length >= LEAST_NESTED && !chance.oneIn(8)) return [this.twist(value, chance)]
    const long = (): Uint8Array[] => SIZES.slice(chance.whole(SIZES.length)).map((size) => new Uint8Array(size).fill(chance.pick([0, 255])))
    const elsewhere = (): Uint8Array[] => [chance.pick(this.#seen.get(value.length) ?? [value])]
    return [...chance.pick([elsewhere, elsewhere, long, () => [value.subarray(0, chance.whole(value.length + 1))]])(), this.#garble(value, chance)]
  }

  #lists(list: readonly unknown[], chance: Chance): unknown[] {
    if (!list.length) return []
    const at = chance.whole(list.length)
    const one = list[at]
    const all = (from: readonly unknown[]): unknown[][] =>
      [Math.floor(MAX_BODY / sizeIn(from)) * from.length, ...SIZES, 3].map((length) => Array.from({ length }, (_, i) => from[i % from.length]))
    const changed = (): unknown[] => list.slice(0, MOST_CHANGED).map((part) => (part instanceof Uint8Array ? this.twist(part, chance) : part))
    if (one instanceof Uint8Array && chance.oneIn(2)) {
      // The same bytes, cut elsewhere.
      const both = Uint8Array.from([one, list[at + 1]].flatMap((part) => (part instanceof Uint8Array ? [...part] : [])))
      const cut = chance.whole(both.length + 1)
      return [list.toSpliced(at, 2, both.subarray(0, cut), both.subarray(cut))]
    }
    // As much as fits, and none of it true.
    if (chance.oneIn(3)) return all(changed())
    return chance.pick([() => [list.toSpliced(at, 1)], () => [list.toSpliced(at, 0, one)], () => [list.toReversed()], () => all(list), () => all([one]), () => [[]]])()
  }

  #garble(bytes: Uint8Array, chance: Chance): Uint8Array {
    const other = bytes.slice()
    const at = chance.whole(other.length)
    if (other.length) chance.pick([() => (other[at]! ^= 1 << chance.whole(8)), () => other.fill(chance.pick([0, 255]), at), () => other.set(chance.bytes(other.length - at), at)])()
    return other
  }
}

/** As what these bytes can be read, and nothing else: the first layout that fits, or all. */
function readingsOf(bytes: Uint8Array, isAll = false): Reading[] {
  const { stackTraceLimit } = Error
  // Most layouts do not fit, and nobody reads why.
  Error.stackTraceLimit = 0
  const readings: Reading[] = []
  for (const layout of LAYOUTS) {
    const value = readAs(layout, bytes)
    if (value) readings.push({ layout, value })
    if (value && !isAll) break
  }
  Error.stackTraceLimit = stackTraceLimit
  return readings
}

function readAs(layout: Layout, bytes: Uint8Array): object | undefined {
  try {
    const value = layout.read(bytes)
    const isWhole = typeof value === 'object' && value !== null && !(value instanceof Uint8Array) && bytesEq(layout.write(value as never), bytes)
    return isWhole ? value : undefined
  } catch {
    return undefined
  }
}

const isLeaf = (value: unknown): boolean => typeof value !== 'object' || Array.isArray(value) || value instanceof Uint8Array
const kindOf = ({ holder, name }: Place): string => (Array.isArray(holder[name]) ? 'list' : typeof holder[name])

const sizeOf = ({ holder, name }: Place): number => sizeIn(holder[name])
const sizeIn = (value: unknown): number =>
  (Array.isArray(value) ? value.reduce((sum: number, part) => sum + LENGTH_SIZE + sizeIn(part), 0) : ((value as { length?: number } | undefined)?.length ?? 1))

function placesIn(value: unknown): Place[] {
  if (typeof value !== 'object' || value === null || value instanceof Uint8Array) return []
  const holder = value as Place['holder']
  return Object.keys(holder).flatMap((name) => (name === 'kind' || holder[name] === undefined ? [] : [{ holder, name }, ...placesIn(holder[name])]))
}

function spoilt(written: Uint8Array, other: unknown): Uint8Array {
  if (typeof other !== 'string' || !other.startsWith(MARK)) return written
  const at = Buffer.from(written).indexOf(other)
  return at < 0 ? written : written.fill(255, at, at + other.length)
}

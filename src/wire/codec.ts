/**
 * The compact serialisation that relays speak: integers as base-128 varints, least significant group first; fields of
 * fixed size as their bytes; byte strings behind a varint length; optional values behind a tag byte 0 or 1. A value ends
 * where its last field ends, so the zeros that pad a frame are never read.
 *
 * A layout is written once, as a table of fields in their order, and serves both directions and both ends. Reading checks
 * every length against the bytes at hand before anything is allocated; what it returns are views of the input.
 */

/** Bytes that are not what they claim to be. A relay answers "bad request"; the core's parsers give their empty form. */
export class WireError extends Error {
  override name = 'WireError'
}

/** Session states pass through here too, so no buffer is left behind with its contents. */
class Writer {
  private bytes = new Uint8Array(256)
  private end = 0

  byte(value: number): void {
    this.room(1)[this.end++] = value
  }

  raw(value: Uint8Array): void {
    this.room(value.length).set(value, this.end)
    this.end += value.length
  }

  varint(value: number): void {
    if (!Number.isSafeInteger(value) || value < 0) throw new RangeError(`not an unsigned integer: ${value}`)
    // Arithmetic, not shifts: a shift cuts to 32 bits and turns what has bit 31 set negative.
    for (; value > 0x7f; value = Math.floor(value / 128)) this.byte((value % 128) | 0x80)
    this.byte(value)
  }

  finish(): Uint8Array {
    const written = this.bytes.slice(0, this.end)
    this.bytes.fill(0, 0, this.end)
    this.end = 0
    return written
  }

  private room(more: number): Uint8Array {
    if (this.end + more > this.bytes.length) {
      const grown = new Uint8Array(Math.max(this.bytes.length * 2, this.end + more))
      grown.set(this.bytes.subarray(0, this.end))
      this.bytes.fill(0)
      this.bytes = grown
    }
    return this.bytes
  }
}

export class Reader {
  private at = 0
  constructor(private readonly bytes: Uint8Array) {}

  get left(): number {
    return this.bytes.length - this.at
  }

  byte(): number {
    const value = this.bytes[this.at++]
    if (value === undefined) throw new WireError('ends early')
    return value
  }

  take(length: number): Uint8Array {
    if (length > this.left) throw new WireError('ends early')
    return this.bytes.subarray(this.at, (this.at += length))
  }

  /** At most 2^53 - 1; one value has one encoding, so equal requests are equal bytes. */
  varint(): number {
    let value = 0
    for (let scale = 1; ; scale *= 128) {
      const group = this.byte()
      value += (group & 0x7f) * scale
      if (value > Number.MAX_SAFE_INTEGER) throw new WireError('integer too large')
      if (group < 0x80) {
        if (group === 0 && scale > 1) throw new WireError('integer not in its shortest form')
        return value
      }
      if (scale === 2 ** 49) throw new WireError('integer too long')
    }
  }
}

export interface Field<T> {
  /** The fewest bytes a value takes: bounds a list by what the message can hold. */
  readonly least: number
  write(to: Writer, value: T): void
  read(from: Reader): T
}
export type ValueOf<F> = F extends Field<infer T> ? T : never

function integer(max: number): Field<number> {
  return {
    least: 1,
    write(to, value) {
      if (value > max) throw new RangeError(`${value} is above ${max}`)
      to.varint(value)
    },
    read(from) {
      const value = from.varint()
      if (value > max) throw new WireError('integer too large')
      return value
    },
  }
}
export const u16 = integer(0xffff)
export const u32 = integer(0xffffffff)
/** Indices, sequence numbers and times: exact in a plain number. */
export const count = integer(Number.MAX_SAFE_INTEGER)

/** A full 64-bit value, for bit sets. */
export const u64: Field<bigint> = {
  least: 1,
  write(to, value) {
    if (value < 0n || value >> 64n) throw new RangeError('not an unsigned 64-bit integer')
    for (; value > 0x7fn; value >>= 7n) to.byte(Number(value & 0x7fn) | 0x80)
    to.byte(Number(value))
  },
  read(from) {
    let value = 0n
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const group = from.byte()
      value |= BigInt(group & 0x7f) << shift
      if (group < 0x80) {
        if (value >> 64n || (group === 0 && shift > 0n)) break
        return value
      }
    }
    throw new WireError('not a 64-bit integer in its shortest form')
  },
}

export const u8: Field<number> = {
  least: 1,
  write(to, value) {
    if (!Number.isInteger(value) || value < 0 || value > 0xff) throw new RangeError(`not a byte: ${value}`)
    to.byte(value)
  },
  read: (from) => from.byte(),
}

/** Big-endian, always `size` bytes: where bytes are compared or counted rather than read as a request. */
export function bigEndian(size: number): Field<number> {
  return {
    least: size,
    write(to, value) {
      if (!Number.isSafeInteger(value) || value < 0 || value >= 256 ** size) throw new RangeError(`not ${size} bytes: ${value}`)
      for (let scale = 256 ** (size - 1); scale >= 1; scale /= 256) to.byte(Math.floor(value / scale) % 256)
    },
    read(from) {
      const value = from.take(size).reduce((sum, byte) => sum * 256 + byte, 0)
      if (value > Number.MAX_SAFE_INTEGER) throw new WireError('integer too large')
      return value
    },
  }
}

export const flag: Field<boolean> = {
  least: 1,
  write: (to, value) => to.byte(value ? 1 : 0),
  read(from) {
    const value = from.byte()
    if (value > 1) throw new WireError('not a flag')
    return value === 1
  },
}

/** Exactly `length` bytes, without a length in front. */
export function fixed(length: number): Field<Uint8Array> {
  return {
    least: length,
    write(to, value) {
      if (value.length !== length) throw new RangeError(`expected ${length} bytes, got ${value.length}`)
      to.raw(value)
    },
    read: (from) => from.take(length),
  }
}

/** From `least` to `most` bytes behind their length. */
export function bytes(most: number, least = 0): Field<Uint8Array> {
  return {
    least: least + 1,
    write(to, value) {
      if (value.length < least || value.length > most) {
        throw new RangeError(`expected ${least} to ${most} bytes, got ${value.length}`)
      }
      to.varint(value.length)
      to.raw(value)
    },
    read(from) {
      const length = from.varint()
      if (length < least || length > most) throw new WireError('byte string out of bounds')
      return from.take(length)
    },
  }
}

export function optional<T>(field: Field<T>): Field<T | undefined> {
  return {
    least: 1,
    write(to, value) {
      to.byte(value === undefined ? 0 : 1)
      if (value !== undefined) field.write(to, value)
    },
    read: (from) => (flag.read(from) ? field.read(from) : undefined),
  }
}

/** A last field that was added later: who does not know it stops before, and who sends none leaves it out. */
export function added<T>(field: Field<T>): Field<T | undefined> {
  const whole = optional(field)
  return {
    least: 0,
    write: (to, value) => value === undefined || whole.write(to, value),
    read: (from) => (from.left ? whole.read(from) : undefined),
  }
}

/** At most `most` values behind their number, which `size` encodes. */
export function list<T>(field: Field<T>, most: number, size: Field<number> = u32): Field<T[]> {
  return {
    least: 1,
    write(to, values) {
      if (values.length > most) throw new RangeError(`expected at most ${most} values, got ${values.length}`)
      size.write(to, values.length)
      for (const value of values) field.write(to, value)
    },
    read(from) {
      const length = size.read(from)
      if (length > most || length * field.least > from.left) throw new WireError('list out of bounds')
      const values: T[] = []
      while (values.length < length) values.push(field.read(from))
      return values
    },
  }
}

type Fields = Record<string, Field<any>>
type OptionalIn<F extends Fields> = { [K in keyof F]: undefined extends ValueOf<F[K]> ? K : never }[keyof F]
export type RecordOf<F extends Fields> =
  & { [K in Exclude<keyof F, OptionalIn<F>>]: ValueOf<F[K]> }
  & { [K in OptionalIn<F>]?: ValueOf<F[K]> }

/** The fields in the order in which the table names them. */
export function record<F extends Fields>(fields: F): Field<RecordOf<F>> {
  const entries = Object.entries(fields)
  return {
    least: entries.reduce((sum, [, field]) => sum + field.least, 0),
    write(to, value: Record<string, unknown>) {
      for (const [name, field] of entries) {
        try {
          field.write(to, value[name])
        } catch (error) {
          throw error instanceof RangeError ? new RangeError(`${name}: ${error.message}`) : error
        }
      }
    },
    read(from) {
      const value: Record<string, unknown> = {}
      for (const [name, field] of entries) value[name] = field.read(from)
      return value as RecordOf<F>
    },
  }
}

type Variants = Record<string, readonly [number: number, fields: Fields]>
export type OneOf<V extends Variants> = { [K in keyof V]: { kind: K } & RecordOf<V[K][1]> }[keyof V]

/** One of several records: its number in the first byte, then its fields. */
export function variants<V extends Variants>(table: V): Field<OneOf<V>> {
  const byKind = new Map(Object.entries(table).map(([kind, [number, fields]]) => [kind, { number, body: record(fields) }]))
  const byNumber = new Map([...byKind].map(([kind, { number, body }]) => [number, { kind, body }]))
  if (byNumber.size !== byKind.size) throw new Error('two variants share a number')
  return {
    least: 1,
    write(to, value) {
      const { number, body } = byKind.get(value.kind as string)!
      to.byte(number)
      body.write(to, value as never)
    },
    read(from) {
      const variant = byNumber.get(from.byte())
      if (!variant) throw new WireError('unknown variant')
      return { kind: variant.kind, ...variant.body.read(from) } as OneOf<V>
    },
  }
}

export function encode<T>(field: Field<T>, value: T): Uint8Array {
  const to = new Writer()
  field.write(to, value)
  return to.finish()
}

/** Reads one value from the front; what follows it is padding. */
export function decode<T>(field: Field<T>, from: Uint8Array): T {
  return field.read(new Reader(from))
}

export const utf8 = (most: number): Field<string> => {
  const inner = bytes(most)
  const encoder = new TextEncoder()
  const decoder = new TextDecoder()
  return {
    least: 1,
    write: (to, value) => inner.write(to, encoder.encode(value)),
    read: (from) => decoder.decode(inner.read(from)),
  }
}

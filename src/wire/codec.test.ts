/*
 * Pins the bytes of the codec's integer fields in both directions, then what they refuse: a value
 * that cannot be written throws RangeError, bytes that cannot be read throw WireError.
 */
import { expect, test } from 'vitest'
import { bigEndian, count, decode, encode, u32, u64, WireError } from './codec.ts'

// Each varint group carries seven bits: 2043 is 123 + 15 * 128, so 0x7b with the continuation bit
// set, then 0x0f.
test.each([
  [count, 0, [0]],
  [count, 127, [0x7f]],
  [count, 128, [0x80, 1]],
  [count, 2043, [0xfb, 0x0f]],
  [u32, 0x80000000, [0x80, 0x80, 0x80, 0x80, 0x08]],
  [u32, 0xffffffff, [0xff, 0xff, 0xff, 0xff, 0x0f]],
  [count, 2 ** 32 + 1, [0x81, 0x80, 0x80, 0x80, 0x10]],
  [count, 2 ** 53 - 1, [0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0x0f]],
  [bigEndian(4), 0xfffffffe, [0xff, 0xff, 0xff, 0xfe]],
  [bigEndian(8), 2 ** 40 + 2, [0, 0, 1, 0, 0, 0, 0, 2]],
])('writes integers least significant group first, or big-endian where sizes are fixed: %#', (field, value, bytes) => {
  expect([...encode(field, value)]).toEqual(bytes)
  expect(decode(field, Uint8Array.from(bytes))).toBe(value)
})

test('64 bits cross whole', () => {
  const all = 2n ** 64n - 1n
  expect([...encode(u64, all)]).toEqual([...Array(9).fill(0xff), 1])
  expect(decode(u64, encode(u64, all))).toBe(all)
  // Nine full groups hold 63 bits. In the tenth, 1 is bit 63, while 3 sets bit 64 as well.
  expect(() => decode(u64, Uint8Array.from([...Array(9).fill(0xff), 3]))).toThrow(WireError)
})

// The two middle rows fail at the field's own maximum; the negative and the fraction pass that
// check and are stopped in `Writer.varint`.
test.each([
  ['negative, as `|` makes a number with bit 31', () => encode(u32, 0x80000000 | 2043)],
  ['above its field', () => encode(u32, 2 ** 32)],
  ['no longer exact', () => encode(count, 2 ** 53)],
  ['not whole', () => encode(count, 1.5)],
])('refuses to write an integer that is %s', (_case, write) => expect(write).toThrow(RangeError))

// The last group decides: 0x10 adds 16 * 2^49 = 2^53 in the eighth group, 16 * 2^28 = 2^32 in the
// fifth.
test.each([
  ['beyond exact numbers', count, [0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0xff, 0x10]],
  ['beyond its field', u32, [0x80, 0x80, 0x80, 0x80, 0x10]],
  ['eight fixed bytes beyond exact numbers', bigEndian(8), [0, 0x20, 0, 0, 0, 0, 0, 0]],
])('refuses to read an integer %s', (_case, field, bytes) => {
  expect(() => decode(field, Uint8Array.from(bytes))).toThrow(WireError)
})

import { expect, test } from 'vitest'
import { dec, enc, hex, HEX32, readU32le, readU64le, sha256hex, u16be, u32le, u64be, u64le, unhex, wipeBytes } from './bytes.ts'

test('hex writes the high nibble first and reads leniently, as stored records need it', () => {
  expect(hex(Uint8Array.of(0x00, 0x0f, 0xa0, 0xff))).toBe('000fa0ff')
  expect(hex([0, 15, 160, 255])).toBe('000fa0ff')
  expect(hex(new Uint8Array())).toBe('')
  expect([...unhex('000FA0ff')]).toEqual([0x00, 0x0f, 0xa0, 0xff])
  expect([...unhex('abc')]).toEqual([0xab])
  expect([...unhex(' 0a0b\n')]).toEqual([0x0a, 0x0b])
  expect([...unhex('zz')]).toEqual([0])
  expect([...unhex('a\nbc')]).toEqual([0xbc])
  expect(() => unhex('')).toThrow()
  expect(() => unhex('a')).toThrow()
  expect(HEX32.test('A'.repeat(64))).toBe(false)
})

test('text survives UTF-8, damage becomes a mark and never an error', () => {
  expect(dec(enc('Привет 👋'))).toBe('Привет 👋')
  expect(dec(Uint8Array.of(0xef, 0xbb, 0xbf, 0x41))).toBe('A')
  expect(dec(Uint8Array.of(0xff))).toBe('�')
  const long = `x${'Привет 👋'.repeat(20_000)}`
  expect(dec(enc(long)) === long).toBe(true)
})

test('numbers lie in their bytes as the wire wants them', () => {
  expect([...u32le(0x01020304)]).toEqual([4, 3, 2, 1])
  expect([...u16be(0x10203)]).toEqual([2, 3])
  expect([...u64le(2 ** 53 - 1)]).toEqual([255, 255, 255, 255, 255, 255, 31, 0])
  expect([u64be(2 ** 53 - 1), u64be(2n ** 64n - 2n)].map(hex)).toEqual(['001fffffffffffff', 'fffffffffffffffe'])
  expect(readU32le(Uint8Array.of(9, 255, 255, 255, 255), 1)).toBe(0xffffffff)
  expect(readU64le(u64le(1_700_000_000_123))).toBe(1_700_000_000_123)
})

test('digests and wipes', async () => {
  expect(await sha256hex(enc('abc'))).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad')
  const key = Uint8Array.of(1, 2, 3)
  wipeBytes(key)
  wipeBytes(null)
  expect([...key]).toEqual([0, 0, 0])
})

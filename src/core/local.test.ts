/*
 * Checks the sealing of local blobs, the derivation of keys from typed text, and the digest
 * beneath them. Blobs make a round trip and are then damaged. Derivation is held against a fixed
 * vector, against near-equal texts and against costs that must be refused. The key and salt are
 * constants shared by the tests, and the core is started once before them.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import { enc, hex } from '../base/bytes.ts'
import { sha256 } from './binding.ts'
import { argon2_derive, argon2_derive_ex, open_local, psk_key, seal_local } from './local.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

const key = new Uint8Array(32).fill(7)
const salt = new Uint8Array(16).fill(9)

describe('a local blob', () => {
  // With no data the blob is exactly 28 bytes, the least that open_local takes.
  test.each([0, 1, 49_152, 2 ** 20, 2 ** 21 + 3])('of %i bytes is 28 bytes longer and opens to what was sealed', (length) => {
    const data = new Uint8Array(length).fill(0x5a)
    const blob = seal_local(key, data)
    expect(blob.length).toBe(length + 28)
    expect(Buffer.compare(open_local(key, blob), data)).toBe(0)
  })

  test('is another one each time, and opens under its own key only', () => {
    const [a, b] = [seal_local(key, enc('diary')), seal_local(key, enc('diary'))]
    expect(a).not.toEqual(b)
    expect(() => open_local(new Uint8Array(32).fill(8), a)).toThrow()
    // One byte short of nonce and tag, so it is refused by its length before any decryption.
    expect(() => open_local(key, a.subarray(0, 27))).toThrow()
    // The blob of "diary" has 33 bytes: 12 of nonce, 5 of ciphertext, 16 of tag. A flipped bit in
    // each must be noticed.
    for (let i = 0; i < a.length; i++) {
      const changed = a.slice()
      changed[i]! ^= 1
      expect(() => open_local(key, changed), `byte ${i} changed`).toThrow()
    }
  })
})

test('records without a marker open with the profile they were made with', () => {
  // Computed by libsodium's own Argon2id: 19 MiB, 2 passes, 1 lane.
  expect(hex(argon2_derive('пароль', salt))).toBe('a8cecd4696f2327cb5c918728b2ad4a78c353a0ef7061bbfe85e0868f5baec21')
})

test('every letter and blank of a typed text counts', () => {
  const derive = (text: string) => hex(argon2_derive_ex(text, salt, 64, 1, 1))
  // Five different keys show that blanks are not trimmed, case is not folded and an empty text
  // still derives.
  expect(new Set(['пароль', 'паролю', 'пароль ', 'Пароль', ''].map(derive)).size).toBe(5)
  expect(derive('пароль')).toBe(derive('пароль'))
})

// Too much work is a product: 524,288 KiB × 3 passes exceeds 1,048,576, though each value alone is
// allowed. Eight lanes need 8 × 8 = 64 KiB, so 63 fails.
test.each([
  ['five passes', 1024, 5, 1], ['nine lanes', 1024, 1, 9], ['no pass', 1024, 0, 1], ['over a gigabyte', 1_048_577, 1, 1],
  ['too much work', 524_288, 3, 1], ['less than the lanes need', 63, 1, 8], ['a fraction', 1024.5, 1, 1],
])('refuses to derive with %s', (_case, memory, passes, lanes) => {
  expect(() => argon2_derive_ex('x', salt, memory, passes, lanes)).toThrow('out of bounds')
})

test('a shared passphrase gives both sides the same key', () => {
  // Whichever key comes first, the one filled with 1 is sorted to the front of the salt's hash.
  const [a, b] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)]
  expect(psk_key('между нами', a, b)).toEqual(psk_key('между нами', b, a))
})

test('digests are the standard ones', () => {
  expect(hex(sha256(new Uint8Array(0)))).toBe('e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855')
  expect(hex(sha256(enc('abc')))).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad')
})

/*
 * Holds the binding to answers that come from elsewhere, published vectors and Node's own hashes,
 * and then to promises that no vector covers: refused keys, no secrets left behind, a search that
 * may be cut anywhere. Where a call has two ways through the binding, by scratch area or by memory
 * of its own, by one call or in steps, the inputs are sized to reach both. Operations are also
 * played against each other, so that what one seals, signs or encapsulates the other has to undo.
 */
import { createHash } from 'node:crypto'
import { beforeAll, describe, expect, test } from 'vitest'
import { enc, gConcat, hex, unhex } from '../base/bytes.ts'
import {
  aeadOpen, aeadSeal, aeadTryOpen, argon2idInPlace, ed25519Public, ed25519Sign, ed25519Verify, grind, grindHolds, hkdfSha256, hmacSha256,
  kemDecapsulate, kemEncapsulate, kemPublic, randomBytes, sha256, workingMemory, x25519, x25519Public,
} from './binding.ts'
import { coreInit } from './start.ts'

// Must stay ahead of the groups below: their hooks start the library, and nothing in the binding
// stops it again.
test('nothing works before the start', () => {
  expect(() => sha256(new Uint8Array(1))).toThrow('before it was started')
})

describe('published vectors', () => {
  beforeAll(() => coreInit())

  test('RFC 8439: ChaCha20-Poly1305', () => {
    const key = unhex('808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f')
    const nonce = unhex('070000004041424344454647')
    const data = unhex('50515253c0c1c2c3c4c5c6c7')
    const text = enc("Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the future, sunscreen would be it.")
    const sealed = aeadSeal(key, nonce, text, data)
    expect(hex(sealed)).toBe(
      'd31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d63dbea45e8ca9671282fafb69da92728b1a71de0a9e060b2905d6a5b67ecd3b36'
      + '92ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808b4831d7bc3ff4def08e4b7a9de576d26586cec64b61161ae10b594f09e26a7e902ecbd0600691',
    )
    expect(aeadOpen(key, nonce, sealed, data)).toEqual(text)
    expect(aeadTryOpen(key, nonce, sealed)).toBeUndefined()
  })

  // All three lengths exceed the scratch area, so sealing runs as one call in borrowed memory
  // while opening goes through openInSteps, and each checks the other. With steps of 65,536 bytes
  // they end on a whole step, on a step of a single byte, and on one that lacks a single byte. The
  // 21 bytes of data need zeros up to 32 before they are authenticated.
  test.each([2 ** 21, 2 ** 21 + 1, 2 ** 21 + 2 ** 16 - 1])('what is long, here %i bytes, opens in steps to the same, and not at all when a bit is another', (length) => {
    const [key, nonce, data, text] = [randomBytes(32), randomBytes(12), randomBytes(21), randomBytes(length)]
    const sealed = aeadSeal(key, nonce, text, data)
    expect(Buffer.compare(aeadOpen(key, nonce, sealed, data), text)).toBe(0)
    expect(aeadTryOpen(key, nonce, sealed)).toBeUndefined()
    // One byte less moves the border: the last byte of ciphertext is now taken for the first of
    // the tag.
    expect(aeadTryOpen(key, nonce, sealed.subarray(0, -1), data)).toBeUndefined()
    // The first byte, the first of the second step, the last of the ciphertext, then both ends of
    // the tag.
    for (const at of [0, 2 ** 16, length - 1, length, length + 15]) {
      const changed = sealed.slice()
      changed[at]! ^= 1
      expect(aeadTryOpen(key, nonce, changed, data), `byte ${at} changed`).toBeUndefined()
    }
  })

  test.each([
    [1, '0b'.repeat(22), '000102030405060708090a0b0c', 'f0f1f2f3f4f5f6f7f8f9', 42,
      '3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865'],
    [3, '0b'.repeat(22), '', '', 42,
      '8da4e775a563c18f715f802a063c5a31b8a11f5c5ee1879ec3454e5f3c738d2d9d201395faa4b61a96c8'],
  ])('RFC 5869: HKDF with SHA-256, case %i', (_case, secret, salt, info, length, expected) => {
    const bytes = (text: string) => (text ? unhex(text) : new Uint8Array(0))
    expect(hex(hkdfSha256(unhex(secret), bytes(salt), bytes(info), length))).toBe(expected)
  })

  test('RFC 4231: HMAC with SHA-256, also under a key longer than a block', () => {
    // The message comes in two parts, which must give the same as one piece.
    expect(hex(hmacSha256(enc('Jefe'), enc('what do ya want '), enc('for nothing?'))))
      .toBe('5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843')
    // SHA-256 works on blocks of 64 bytes, so HMAC replaces this key of 131 bytes by its hash.
    expect(hex(hmacSha256(new Uint8Array(131).fill(0xaa), enc('Test Using Larger Than Block-Size Key - Hash Key First'))))
      .toBe('60e431591ee0b67f0d8a26aacbf5b77f8e0bc6213728c5140546040f0ee37f54')
  })

  test('RFC 7748: X25519, once and a thousand times over', () => {
    expect(hex(x25519(
      unhex('a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4'),
      unhex('e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c'),
    ))).toBe('c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552')

    // The base point, 9 in little-endian order, serves as first secret and first point alike; that
    // is why the public key of it must equal the plain multiplication.
    const nine = Uint8Array.of(9, ...new Uint8Array(31))
    let [secret, point]: [Uint8Array, Uint8Array] = [nine, nine]
    expect(x25519Public(secret)).toEqual(x25519(secret, point))
    // The right side is complete before anything is assigned, so the point of the next round is
    // the secret this round started with.
    for (let i = 0; i < 1000; i++) [secret, point] = [x25519(secret, point), secret]
    expect(hex(secret)).toBe('684cf59ba83309552800ef566f2f4d3c1c3887c49360e3875f2eb94d99532c51')
  })

  test.each([
    ['', '9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60', 'd75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a',
      'e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b'],
    ['72', '4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb', '3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c',
      '92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00'],
  ])('RFC 8032: Ed25519 over "%s"', (text, seed, key, signature) => {
    const message = text ? unhex(text) : new Uint8Array(0)
    expect(hex(ed25519Public(unhex(seed)))).toBe(key)
    expect(hex(ed25519Sign(unhex(seed), unhex(key), message))).toBe(signature)
    expect(ed25519Verify(unhex(key), unhex(signature), message)).toBe(true)
    // A further part extends the message, here by a space, and the signature no longer fits.
    expect(ed25519Verify(unhex(key), unhex(signature), message, enc(' '))).toBe(false)
  })

  test('FIPS 203: ML-KEM-768, a hundred keys, encapsulations and forged ciphertexts in one digest', () => {
    // The accumulated vectors of the C2SP collection: inputs are drawn from SHAKE-128, outputs are hashed with it.
    const drawn = createHash('shake128', { outputLength: 100 * (64 + 32 + 1088) }).digest()
    const outputs = createHash('shake128', { outputLength: 32 })
    for (let at = 0; at < drawn.length;) {
      // Arguments are evaluated from left to right: the slice starts at the old position and ends
      // at the advanced one. A round takes 64 + 32 + 1088 bytes, so a hundred rounds use up the
      // stream exactly.
      const draw = (length: number) => new Uint8Array(drawn.subarray(at, (at += length)))
      const seed = draw(64)
      const key = kemPublic(seed)
      const { ciphertext, shared } = kemEncapsulate(key, draw(32))
      expect(kemDecapsulate(seed, ciphertext)).toEqual(shared)
      // The order counts twice: the forged ciphertext must be drawn after the seed and the chance,
      // and the digest depends on the sequence of the outputs.
      for (const output of [key, ciphertext, shared, kemDecapsulate(seed, draw(1088))]) outputs.update(output)
    }
    expect(outputs.digest('hex')).toBe('1114b1b6699ed191734fa339376afa7e285c9e6acf6ff0177d346696ce564415')
  })
})

describe('the binding', () => {
  beforeAll(() => coreInit())

  test('refuses public keys that would make a secret known to everybody', () => {
    expect(() => x25519(randomBytes(32), new Uint8Array(32))).toThrow('unusable')
    // Bytes of 0xff make every 12-bit coefficient 4095, which is not below the modulus 3329.
    expect(() => kemEncapsulate(new Uint8Array(1184).fill(0xff))).toThrow('unusable')
    // Under a key of small order a signature of zeros would verify for some messages.
    for (let i = 0; i < 64; i++) expect(ed25519Verify(new Uint8Array(32), gConcat(Uint8Array.of(1), new Uint8Array(63)), Uint8Array.of(i))).toBe(false)
  })

  test('leaves no copy of a secret in the memory of the library', () => {
    // Asked anew for each search, because memory that grows gets another buffer and the old one is
    // detached.
    const memory = () => Buffer.from(workingMemory().buffer)
    const secrets: Record<string, Uint8Array> = { key: randomBytes(32), plaintext: randomBytes(5000), seed: randomBytes(64) }
    const { key, plaintext, seed } = secrets as { key: Uint8Array; plaintext: Uint8Array; seed: Uint8Array }
    const nonce = new Uint8Array(12)
    const sealed = aeadSeal(key, nonce, plaintext)
    aeadOpen(key, nonce, sealed)
    // The wrong nonce takes the path where opening fails, which has to clean up as well.
    aeadTryOpen(key, new Uint8Array(12).fill(1), sealed)
    // Two more MiB do not fit into the scratch area, so this covers memory that is allocated for
    // one call and then freed.
    aeadSeal(key, nonce, gConcat(plaintext, new Uint8Array(2 ** 21)))
    ed25519Sign(key, ed25519Public(key), plaintext)
    secrets.agreed = x25519(key, x25519Public(randomBytes(32)))
    secrets.mac = hmacSha256(key, plaintext)
    secrets.derived = hkdfSha256(key, nonce, enc('info'), 64)
    secrets.typed = argon2idInPlace(key, seed.subarray(0, 16), 1024, 1)!
    const { ciphertext, shared } = kemEncapsulate(kemPublic(seed))
    secrets.shared = shared
    kemDecapsulate(seed, ciphertext)
    sha256(key)
    // The scalar that an Ed25519 seed expands to is as good as the seed.
    secrets.scalar = new Uint8Array(createHash('sha512').update(key).digest().subarray(1, 31))
    // Twelve bytes from either end are enough to look for: a copy that was partly overwritten
    // still shows, and a match by chance is out of the question.
    const found = Object.entries(secrets).filter(([, secret]) =>
      [0, secret.length - 12].some((at) => memory().includes(Buffer.from(secret.subarray(at, at + 12)))))
    expect(found.map(([name]) => name)).toEqual([])
  })

  test('finds the first proof of work, however the search is cut, past 32 bits too', () => {
    const prefix = enc('work')
    // One number in 1024 has 10 zero bits on average, so 65,536 tries all but surely find one.
    const first = grind(prefix, 10, 0, 2 ** 16)
    expect(first).toBeGreaterThanOrEqual(0)
    expect(grind(prefix, 10, 0, first)).toBe(-1)
    expect(grind(prefix, 10, first, 1)).toBe(first)
    // The last case asks for no zero bits at all, which any hash would meet: -1 must be refused
    // for being negative.
    expect([grindHolds(prefix, 10, first), grindHolds(enc('other'), 40, first), grindHolds(prefix, 0, -1)]).toEqual([true, false, false])

    // From 2 ** 33 on the upper four bytes hold 2, so a number cut to 32 bits would be hashed
    // differently here than by Node below.
    const late = grind(prefix, 8, 2 ** 33, 2 ** 14)
    const number = Buffer.alloc(8)
    number.writeBigUInt64BE(BigInt(late))
    expect(late).toBeGreaterThanOrEqual(2 ** 33)
    expect(createHash('sha256').update(prefix).update(number).digest()[0]).toBe(0)
  })
})

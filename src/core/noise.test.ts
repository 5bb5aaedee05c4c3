/*
 * Plays the client's and the relay's end of the channel against each other, and the client's end
 * once against recorded bytes. A helper runs the handshake in the order it needs: the client's
 * message, the relay's answer, then the client reading that answer. The tests then disturb one
 * thing at a time, such as a key, a byte, the order of frames or the life of the session, and
 * expect an error.
 */
import { beforeAll, expect, test } from 'vitest'
import { enc, hex, unhex } from '../base/bytes.ts'
import { x25519Public } from './binding.ts'
import { acceptNoise, NoiseSession } from './noise.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

/**
 * Fixed bytes 1 to 32, because the recorded messages hold for this static key alone.
 */
const secret = Uint8Array.from({ length: 32 }, (_, i) => i + 1)
const relayKeys = () => ({ secret, publicKey: x25519Public(secret) })

function connected() {
  const client = new NoiseSession(relayKeys().publicKey)
  const { answer, channel } = acceptNoise(relayKeys(), client.handshake_write())
  client.handshake_read(answer)
  return { client, relay: channel }
}

test('speaks with another implementation of the pattern', () => {
  // The relay's half of this conversation was recorded from one: same static key, prologue and empty payloads.
  const session = new NoiseSession(relayKeys().publicKey, Uint8Array.from({ length: 32 }, (_, i) => 0x40 + i))
  expect(hex(session.handshake_write())).toBe(
    '79a631eede1bf9c98f12032cdeadd0e7a079398fc786b88cc846ec89af85a51ab68de4d53bb255d2bb052b1b3035e07b',
  )
  session.handshake_read(unhex('6d73d21b0bc784f18bd92462777914eb7012e43968ce51b32e64ae03b8aa9075822ee1c00451e4512e4dc7f551c7ab76'))
  expect(hex(session.encrypt(enc('to the relay')))).toBe('38227a66f08baf2774fdeaf44a604fed034b7f8747ccf4b56c7bcca7')
  // Sealed under number 1, the frame before it under 0. Five bytes of text and a 16-byte tag give
  // 21 bytes, 42 hex digits.
  expect(hex(session.encrypt(enc('again')))).toBe('f43dd0b8e0dae13c2af601d0f21e97364b4ea453c7')
  expect(session.decrypt(unhex('c9cfa4e37fbbfa46340cd3ec46ca2e9b2801a610cb3edb994b0565c565'))).toEqual(enc('to the client'))
  expect(session.decrypt(unhex('6f8a354b5a477eefa02ad75f87539c7916c886e09d'))).toEqual(enc('again'))
})

test('is ready only after the holder of the pinned key has answered', () => {
  const client = new NoiseSession(relayKeys().publicKey)
  const first = client.handshake_write()
  expect(client.ready).toBe(false)
  expect(() => client.encrypt(new Uint8Array(512))).toThrow()

  const other = secret.map((byte) => byte ^ 1)
  expect(() => acceptNoise({ secret: other, publicKey: x25519Public(other) }, first)).toThrow()
  const { answer } = acceptNoise(relayKeys(), first)
  answer[47]! ^= 1
  expect(() => client.handshake_read(answer)).toThrow()
  // The answer is whole again, but the first try already took the ephemeral secret out of the
  // session, so a second one cannot succeed.
  answer[47]! ^= 1
  expect(() => client.handshake_read(answer)).toThrow()
  expect(client.ready).toBe(false)
})

test.each([
  ['31 bytes', new Uint8Array(31)],
  ['a key that agrees on nothing secret', new Uint8Array(32)],
])('refuses %s as a relay key', (_case, key) => expect(() => new NoiseSession(key)).toThrow())

test('a frame is 16 bytes longer than its plaintext, and a changed, lost or moved one ends the channel', () => {
  const plaintext = new Uint8Array(512).fill(7)
  const { client, relay } = connected()
  const frame = client.encrypt(plaintext)
  expect(frame.length).toBe(528)
  expect(relay.decrypt(frame)).toEqual(plaintext)
  expect(client.decrypt(relay.encrypt(plaintext))).toEqual(plaintext)

  const [second, third] = [client.encrypt(plaintext), client.encrypt(plaintext)]
  // The relay has opened frame 0 and expects 1, while this one was sealed as 2. The failure wipes
  // the receiving key, so even the frame that was due fails next.
  expect(() => relay.decrypt(third)).toThrow()
  expect(() => relay.decrypt(second)).toThrow()

  // The relay's sending direction has a key and a count of its own and outlives the receiving one.
  const answer = relay.encrypt(plaintext)
  answer[100]! ^= 1
  expect(() => client.decrypt(answer)).toThrow()
  // Untouched and rightly numbered 2 on both sides, yet refused: the changed frame before it ended
  // the direction.
  expect(() => client.decrypt(relay.encrypt(plaintext))).toThrow()
})

test('a freed session fails and can be freed again', () => {
  const { client } = connected()
  client.free()
  client.free()
  expect(client.ready).toBe(false)
  expect(() => client.encrypt(new Uint8Array(4))).toThrow()
})

/*
 * Damages valid input for each function that opens something and expects an error every time. The
 * undamaged bytes must still open after each series, and the envelope must still read at the end,
 * so failures may not spoil the account or the session. Delivery v2 is switched on first because
 * it decides what form the sealed requests take.
 */
import { beforeAll, expect, test } from 'vitest'
import { bytesEq } from '../base/bytes.ts'
import { damaged, seeded } from '../../test/seeded.ts'
import { account_bundle } from './bundles.ts'
import { env_accept, env_initial_frame, env_message, env_peek, session_accept } from './envelopes.ts'
import { session_initiate } from './initials.ts'
import { acquainted, envelopeOf, initiate, person, read, write } from './people.fixture.ts'
import { session_decrypt, set_delivery_v2 } from './sessions.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

test('whatever is changed in an envelope, an initial or a frame, nothing opens', () => {
  set_delivery_v2(true)
  const [a, b] = acquainted()
  const text = new Uint8Array(128).fill(65)
  const envelope = envelopeOf(write(a, text).request)
  const initial = envelopeOf(initiate(person(), b, text).request)
  const { message } = env_message(b.account, envelope)
  // Initial and message are needed apart here, so that each can be damaged while the other stays
  // intact.
  const bare = session_initiate(a.account, b.sign, account_bundle(b.account), text)
  const openers: [string, Uint8Array, (bytes: Uint8Array) => unknown][] = [
    ['env_peek', envelope, (bytes) => env_peek(b.account, bytes)],
    ['env_message', envelope, (bytes) => env_message(b.account, bytes)],
    ['env_accept', initial, (bytes) => env_accept(b.account, bytes)],
    ['env_initial_frame', initial, (bytes) => env_initial_frame(b.account, bytes)],
    ['session_decrypt', message, (bytes) => session_decrypt(b.session, bytes)],
    ['session_accept, its initial', bare.initial, (bytes) => session_accept(b.account, bytes, bare.message)],
    ['session_accept, its message', bare.message, (bytes) => session_accept(b.account, bare.initial, bytes)],
  ]
  seeded((chance) => {
    // `session_decrypt` gets the same `b.session` each time and its result is dropped, so one
    // frame can open repeatedly.
    for (const [name, good, open] of openers) {
      for (let i = 0; i < 100; i++) {
        const bad = damaged(good, chance)
        // Damage that happens to leave the bytes equal is no tampering and is passed over.
        if (!bytesEq(bad, good)) expect(() => open(bad), name).toThrow(Error)
      }
      open(good)
    }
  })
  expect(read(b, envelope)).toEqual(text)
})

/*
 * Checks envelope intake between two people who already share a session: what an envelope tells
 * its receiver, which changes to its bytes matter, and in which form and window its counter is
 * found. The delivery form is a switch that outlives a test, and the last test turns it off, so it
 * is set again before each one.
 */
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { gConcat } from '../base/bytes.ts'
import { env_counter_in_window, env_counter_in_window_v2, env_id, env_message, env_peek } from './envelopes.ts'
import { bellTag } from './key-schedule.ts'
import { acquainted, envelopeOf, read, write } from './people.fixture.ts'
import { set_delivery_v2 } from './sessions.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())
beforeEach(() => set_delivery_v2(true))

const text = new Uint8Array(128).fill(65)

test('a ringing envelope ends in its bell tag; without the tail it is the same envelope to its receiver', () => {
  const [a, b] = acquainted()
  const bell = new Uint8Array(32).fill(3)
  const ringing = envelopeOf(write(a, text, { bell }).request)
  expect(ringing.subarray(-16)).toEqual(bellTag(bell, ringing.subarray(0, 16)))

  // The tail whole, cut off and zeroed. `env_id` covers it, so the three ids differ, while the
  // canonical id stays one.
  const copies = [ringing, ringing.slice(0, -16), gConcat(ringing.subarray(0, -16), new Uint8Array(16))]
  expect(new Set(copies.map((copy) => env_id(copy).join())).size).toBe(3)
  expect(new Set(copies.map((copy) => env_peek(b.account, copy).canonId.join())).size).toBe(1)
  expect(env_message(b.account, copies[1]!).message).toEqual(env_message(b.account, ringing).message)

  const silent = envelopeOf(write(a, text).request)
  expect(() => env_peek(b.account, silent.slice(0, -16))).toThrow()
})

test('a session envelope says who sent it, and nothing of an initial', () => {
  const [a, b] = acquainted()
  const peek = env_peek(b.account, envelopeOf(write(a, text).request))
  expect([peek.kind, peek.sender, peek.eph.length, peek.rq.length, peek.otkId, peek.tailAware])
    .toEqual(['message', a.sign, 0, 0, undefined, true])
})

test('an envelope moved to the mailbox of another frame does not open', () => {
  const [a, b] = acquainted()
  const [first, second] = [0, 1].map(() => envelopeOf(write(a, text).request))
  // The first 16 bytes name the mailbox. The failed opening uses nothing up, so the untouched
  // envelope still opens afterwards.
  const moved = gConcat(second!.subarray(0, 16), first!.subarray(16))
  expect(() => read(b, moved)).toThrow()
  expect(read(b, first!)).toEqual(text)
})

test('the counter of an envelope is found in its own form and window only', () => {
  const [a, b] = acquainted()
  const find = (from: number, envelope: Uint8Array) =>
    [env_counter_in_window, env_counter_in_window_v2].map((search) => search(b.session, a.sign, b.sign, from, 3, envelope))
  const mail = [0, 1, 2, 3].map(() => envelopeOf(write(a, text).request))
  // Each pair holds the deposit form's answer, then the mail form's. A window of 3 from 0 covers
  // counters 0 to 2 and misses envelope 3; from 2 it covers 2 to 4 and finds it.
  expect([find(0, mail[2]!), find(0, mail[3]!), find(2, mail[3]!)]).toEqual([[-1, 2], [-1, -1], [-1, 3]])
  set_delivery_v2(false)
  expect(find(4, envelopeOf(write(a, text).request))).toEqual([4, -1])
  // `text` stands where a session belongs, which must give -1 and not an error; the huge count is
  // cut to 4096.
  expect(env_counter_in_window_v2(text, a.sign, b.sign, 0, 2 ** 31, mail[0]!)).toBe(-1)
})

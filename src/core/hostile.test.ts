/** Bytes from relays and peers, damaged in every way: an error or an empty form, soon, and no state harmed. */
import { beforeAll, expect, test } from 'vitest'
import { encodeResponse } from '../wire/index.ts'
import { env_accept, env_counter_in_window_v2, env_id, env_initial_frame, env_message, env_peek, session_accept } from './envelopes.ts'
import { reseal_initial, session_initiate } from './initials.ts'
import { account_bundle } from './bundles.ts'
import { Mail2Acks, mail2_ack_request, mail2_receipt } from './mailAcks.ts'
import { mail2_answer, mail2_fetch, mail2_frame_req } from './mailFrames.ts'
import { Mail2Holds, mail2_hold_request } from './mailHolds.ts'
import { acquainted, env2Of, envelopeOf, initiate, NOTHING, NOW, person, read, write } from './people.fixture.ts'
import { session_decrypt, session_encrypt, session_seed, set_delivery_v2 } from './sessions.ts'
import { coreInit } from './start.ts'

const SEED = Number(process.env.SEED ?? Math.floor(Math.random() * 2 ** 32))
let state = SEED
const roll = (sides: number): number => {
  state = (Math.imul(state, 1664525) + 1013904223) >>> 0
  return Math.floor((state / 2 ** 32) * sides)
}

/** One byte changed, cut short, made longer, a run of it the largest numbers there are, or noise. */
function damaged(bytes: Uint8Array): Uint8Array {
  const out = bytes.slice()
  const at = roll(out.length)
  switch (roll(5)) {
    case 0: out[at]! ^= 1 << roll(8); return out
    case 1: return out.subarray(0, at)
    case 2: return Uint8Array.from([...out.subarray(0, at), 1 + roll(255), ...out.subarray(at)])
    case 3: return out.fill(0xff, at, at + 1 + roll(9))
    default: return out.map(() => roll(256))
  }
}

beforeAll(() => coreInit())

test(`damaged bytes never open, hang or break anything (SEED=${SEED})`, () => {
  set_delivery_v2(true)
  const [a, b] = acquainted()
  const text = new Uint8Array(128).fill(65)
  const frame = write(a, text)
  const envelope = envelopeOf(frame.request)
  const { message } = env_message(b.account, envelope)
  const first = initiate(person(), b, text)
  const initial = envelopeOf(first.request)
  const bare = session_initiate(a.account, b.sign, account_bundle(b.account), text)
  const env2 = env2Of(frame.request)
  const acks = new Mail2Acks()
  acks.push(mail2_receipt(b.account, env2), 'owner', NOW)
  const holds = new Mail2Holds()
  holds.add(new Uint8Array(16), 'owner', NOW)

  /** Authenticated as a whole: any damage is an error. */
  const sealed: [string, Uint8Array, (bytes: Uint8Array) => unknown][] = [
    ['env_peek', envelope, (bytes) => env_peek(b.account, bytes)],
    ['env_message', envelope, (bytes) => env_message(b.account, bytes)],
    ['env_accept', initial, (bytes) => env_accept(b.account, bytes)],
    ['env_initial_frame', initial, (bytes) => env_initial_frame(b.account, bytes)],
    ['session_decrypt', message, (bytes) => session_decrypt(b.session, bytes)],
    ['session_accept, initial', bare.initial, (bytes) => session_accept(b.account, bytes, bare.message)],
    ['session_accept, message', bare.message, (bytes) => session_accept(b.account, bare.initial, bytes)],
  ]
  for (const [name, good, open] of sealed) {
    for (let i = 0; i < 60; i++) {
      const bad = damaged(good)
      if (bad.length !== good.length || bad.some((byte, at) => byte !== good[at])) expect(() => open(bad), name).toThrow(Error)
    }
    open(good)
  }

  const answer = encodeResponse({ kind: 'Mail', mail: { kind: 'Fetched', keepDays: 30, left: false, envelopes: [env2, env2] } })
  /** May mean something else now, or nothing: it returns, or throws an error. */
  const loose: [Uint8Array, (bytes: Uint8Array) => unknown][] = [
    [envelope, env_id],
    [initial, (bytes) => reseal_initial(bytes, a.peer!.dh, NOTHING, 0, b.queue.id, b.queue.token, false)],
    [env2, (bytes) => mail2_receipt(b.account, bytes)],
    [env2, (bytes) => acks.reackWanted(bytes, NOW)],
    [frame.kit2, (bytes) => mail2_frame_req(bytes, NOTHING, NOTHING, 0, 0, NOW, true)],
    [frame.request, (bytes) => mail2_frame_req(frame.kit2, bytes, NOTHING, 0, 0, NOW, true)],
    [new Uint8Array(2049), mail2_ack_request],
    [new Uint8Array(29), mail2_hold_request],
    [b.session, session_seed],
    [b.session, (bytes) => session_encrypt(bytes, text)],
    [acks.export(), (bytes) => Mail2Acks.restore(bytes, NOW)],
    [holds.export(), (bytes) => Mail2Holds.restore(bytes)],
  ]
  for (const [good, use] of loose) {
    for (let i = 0; i < 60; i++) {
      try {
        use(damaged(good))
      } catch (error) {
        expect(error).toBeInstanceOf(Error)
      }
    }
  }
  for (let i = 0; i < 200; i++) {
    const bad = damaged(answer)
    const fetched = mail2_fetch(bad)
    for (let at = 0; at <= fetched.len; at++) fetched.get(at)
    expect(Number.isInteger(mail2_answer(bad))).toBe(true)
    expect(env_counter_in_window_v2(b.session, a.sign, b.sign, 5, 1, damaged(envelope))).toBe(-1)
  }

  expect(read(b, envelope)).toEqual(text)
  expect(acks.len + holds.len).toBe(2)
}, 20_000)

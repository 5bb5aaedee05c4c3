import { beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { NOTHING } from '../base/bytes.ts'
import { dayOf, encodeResponse, readEnvV2, type MailAnswer } from '../wire/index.ts'
import { env_message } from './envelopes.ts'
import { mail2_answer, mail2_cover_deposit, mail2_fetch, mail2_frame_req } from './mail-frames.ts'
import { acquainted, env2Of, envelopeOf, NOW, read, write } from './people.fixture.ts'
import { set_delivery_v2 } from './sessions.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())
beforeEach(() => set_delivery_v2(true))

const DAY = 86_400_000
const text = new Uint8Array(128).fill(65)
const dayIn = (request: Uint8Array) => readEnvV2(env2Of(request)).day

describe('a queued frame', () => {
  test('goes in the same bytes while relays take their date, then in a new envelope that opens to the same frame', () => {
    const [a, b] = acquainted()
    const { kit2, request } = write(a, text, { bell: new Uint8Array(32) })
    const { pq, pqGen } = a.peer!
    const laid = dayIn(request) * DAY
    const attempt = (now: number, cached = request) => mail2_frame_req(kit2, cached, pq, pqGen, now, now, false)

    expect(attempt(laid + 8 * DAY - 1)).toEqual(request)
    expect(attempt(laid)).toEqual(request)
    for (const later of [attempt(laid + 8 * DAY), attempt(laid - 1), attempt(NOW, NOTHING), attempt(NOW, text)]) {
      expect(later).not.toEqual(request)
      expect(later.length).toBe(request.length)
      const [old, fresh] = [request, later].map((each) => readEnvV2(env2Of(each)))
      // One acknowledgement removes both, and both ring the same bell.
      expect(fresh!.ackTag).toEqual(old!.ackTag)
      expect(fresh!.envelope.subarray(-16)).toEqual(old!.envelope.subarray(-16))
      expect(env_message(b.account, envelopeOf(later)).message).toEqual(env_message(b.account, envelopeOf(request)).message)
    }
    expect(read(b, envelopeOf(attempt(NOW, NOTHING)))).toEqual(text)
  })

  test('is dated before today, and no more than three days back', () => {
    const [a] = acquainted()
    const ages = Array.from({ length: 40 }, () => dayOf(NOW) - dayIn(write(a, text, { learned: 0 }).request))
    expect([...new Set(ages)].sort()).toEqual([1, 2, 3])
  })

  test('that was sealed hybrid never goes with less unless it is allowed', () => {
    const [a, b] = acquainted()
    const { pq, pqGen } = a.peer!
    const again = (kit: Uint8Array, learned: number, allowed: boolean) => mail2_frame_req(kit, NOTHING, pq, pqGen, learned, NOW, allowed)
    const { kit2, request } = write(a, text)
    expect(() => again(kit2, NOW - 6 * DAY, false)).toThrow('pq stale')
    const classical = again(kit2, NOW - 6 * DAY, true)
    expect(request.length - classical.length).toBe(1092)
    expect(read(b, envelopeOf(classical))).toEqual(text)

    const modest = write(a, text, { learned: 0 })
    expect(again(modest.kit2, 0, false).length).toBe(classical.length)
    expect(again(modest.kit2, NOW, false).length).toBe(request.length)
  })
})

test.each([
  ['with a fresh key', true, NOW],
  ['with a stale key', true, NOW - 6 * DAY],
  ['without a key', false, NOW],
])('a cover deposit has the shape of a frame to the same contact %s', (_name, has, learned) => {
  const [a] = acquainted()
  const frame = write(a, text, has ? { learned } : { learned, pq: NOTHING }).request
  const cover = mail2_cover_deposit(NOW, a.peer!.pqGen, has, learned)
  expect(cover.length).toBe(frame.length)
  const shape = (request: Uint8Array) => {
    const { envelope } = readEnvV2(env2Of(request))
    return [envelope[0]! >> 7, envelope[16], ...(envelope[16] === 2 ? envelope.subarray(49, 53) : [])]
  }
  expect(shape(cover)).toEqual(shape(frame))
})

const mail = (answer: MailAnswer) => encodeResponse({ kind: 'Mail', mail: answer })

test('a fetch answer gives every envelope in both forms; a damaged one costs only itself', () => {
  const [a] = acquainted()
  const env2 = env2Of(write(a, text).request)
  const got = mail2_fetch(mail({ kind: 'Fetched', keepDays: 0, left: true, envelopes: [env2, text] }))
  expect([got.isFetch2, got.keepD, got.left, got.len, got.is_empty]).toEqual([true, 0, true, 2, false])
  expect([got.raw(0), got.get(0)]).toEqual([env2, readEnvV2(env2).envelope])
  expect([got.raw(1), got.get(1)]).toEqual([text, undefined])
  expect([got.raw(2), got.get(2)]).toEqual([undefined, undefined])
})

test.each([
  ['ok', mail({ kind: 'Ok' }), 0, false],
  ['a refusal for want of work', mail({ kind: 'Refused', code: 4 }), 4, false],
  ['a refusal without a code', mail({ kind: 'Refused', code: 0 }), 1, false],
  ['a fetch answer', mail({ kind: 'Fetched', keepDays: 30, left: false, envelopes: [] }), 0x10000, true],
  ['an answer of the first form', encodeResponse({ kind: 'Ok' }), -1, false],
  ['an error', encodeResponse({ kind: 'Error', text: 'busy' }), -1, false],
  ['noise', text, -1, false],
  ['nothing', NOTHING, -1, false],
])('a far relay answered %s', (_name, answer, code, isFetch2) => {
  expect(mail2_answer(answer)).toBe(code)
  const fetched = mail2_fetch(answer)
  expect([fetched.isFetch2, fetched.len]).toEqual([isFetch2, 0])
})

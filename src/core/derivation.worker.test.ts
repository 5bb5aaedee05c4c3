/*
 * Runs the worker's module in the test's own realm: a stubbed `self` serves as its channel, the
 * handler is called directly, and answers are read from a mock. Requests are passed by reference
 * instead of being cloned, so what the worker does to their bytes shows here. The module is loaded
 * once, so its started core and its listener carry over from test to test.
 */
import { beforeAll, expect, test, vi } from 'vitest'
import { dec, enc } from '../base/bytes.ts'
import { Teller } from '../base/pieces.ts'
import type { DerivationAnswer } from './derivation.worker.ts'
import { argon2_derive, argon2_derive_ex, open_local, psk_key } from './local.ts'
import { coreInit } from './start.ts'

/** The thread's own side of its channel. */
const thread = {
  onmessage: undefined as unknown as (event: { data: unknown }) => Promise<void>,
  postMessage: vi.fn<(answer: DerivationAnswer, moved: Transferable[]) => void>(),
}
const expected = new Map<string, Uint8Array>()
beforeAll(async () => {
  await coreInit()
  // Before the thread's module is there: it computes another way in this same instance.
  for (const [name, , derive] of requests) expected.set(name, derive())
  // The module reads `self` and sets `onmessage` on it while it is evaluated, so the stub has to
  // stand before the import.
  vi.stubGlobal('self', thread)
  await import('./derivation.worker.ts')
})

const salt = new Uint8Array(16).fill(4)
const [a, b] = [new Uint8Array(32).fill(1), new Uint8Array(32).fill(2)]

/**
 * The psk row swaps the two signing keys between request and expectation: both people must get the
 * same key. The hold row allows one try for 20 bits, and finding nothing is answered with an empty
 * array, not an error. The unknown `op` falls to the default branch, plain argon2.
 */
const requests: [string, object, () => Uint8Array][] = [
  ['argon2', { op: 'argon2', pw: 'пароль', salt }, () => argon2_derive('пароль', salt)],
  ['argon2ex', { op: 'argon2ex', pw: 'пароль', salt, m: 64, t: 2, p: 2 }, () => argon2_derive_ex('пароль', salt, 64, 2, 2)],
  ['psk', { op: 'psk', pw: 'между нами', aSign: a, bSign: b }, () => psk_key('между нами', b, a)],
  ['a slice without a mark', { op: 'hold', mb: salt, until: 9, bits: 20, start: 0, iters: 1 }, () => new Uint8Array(0)],
  ['an operation of another build', { op: 'new', pw: 'x', salt }, () => argon2_derive('x', salt)],
]

test.each(requests)('answers %s with what the page would compute itself', async (name, request) => {
  await thread.onmessage({ data: { id: 7, ...request } })
  const [answer, moved] = thread.postMessage.mock.lastCall!
  expect(answer).toEqual({ id: 7, ok: true, key: expected.get(name) })
  expect(moved).toEqual([(answer as { key: Uint8Array }).key.buffer])
})

test('seals the whole record each time from what changed in it, and does not keep the key', async () => {
  const teller = new Teller()
  const old = enc('дневник, ')
  for (const today of ['вторник', 'среда']) {
    // A copy, since the worker zeroes the key it receives and `a` must still open the result.
    const key = a.slice()
    await thread.onmessage({ data: { id: 8, op: 'seal', key, text: teller.tell([old, today]) } })
    const { sealed } = thread.postMessage.mock.lastCall![0] as { sealed: Blob }
    expect(dec(open_local(a, new Uint8Array(await sealed.arrayBuffer())))).toBe(`дневник, ${today}`)
    expect(key.every((byte) => byte === 0)).toBe(true)
  }
})

test('says what went wrong and serves the next request', async () => {
  // Only `t` differs from the request that succeeds below.
  await thread.onmessage({ data: { id: 9, op: 'argon2ex', pw: 'x', salt, m: 64, t: 9, p: 1 } })
  expect(thread.postMessage.mock.lastCall![0]).toEqual({ id: 9, ok: false, err: 'core: derivation parameters out of bounds' })
  await thread.onmessage({ data: { id: 10, op: 'argon2ex', pw: 'x', salt, m: 64, t: 1, p: 1 } })
  expect(thread.postMessage.mock.lastCall![0]).toMatchObject({ id: 10, ok: true })
})

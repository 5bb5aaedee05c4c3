import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { clearRun, run } from '../../state/run.ts'
import { clearState, state } from '../../state/state.ts'
import type { Contact, Message } from '../../state/types.ts'
import { memory } from '../memory.ts'
import { flushOutbox, retryText } from './outbox.ts'

const ANNA = 'a'.repeat(64)
const SECOND = 1000
let online: boolean
let anna: Contact

vi.mock('../../net/index.ts', async (load) => ({ ...(await load<object>()), anyReady: () => online }))

beforeEach(() => {
  vi.useFakeTimers()
  clearState()
  clearRun()
  memory.txStall.clear()
  online = false
  anna = { name: 'Anna', dh: new Uint8Array(32), lastSeen: 0, unread: 0, messages: [], q: { id: '1', token: '2', pow: false } }
  state.contacts[ANNA] = anna
  state.sessions[ANNA] = Uint8Array.of(1)
})
afterEach(() => vi.useRealTimers())

const wrote = (id: string, text: string, more: Partial<Message>): Message => {
  const m: Message = { who: 'me', id, text, ts: Date.now(), mid: id.padStart(16, '0'), ...more }
  anna.messages.push(m)
  return m
}
const queued = (): (string | undefined)[] => state.outbox.map((item) => item.id)

test('a failed text goes again by itself, also while an equal one waits for a relay', async () => {
  const failed = wrote('1', 'ok', { failed: true })
  const other = wrote('2', 'ok', { pending: true })
  state.outFrames[ANNA] = [{ rs: { text: 'ok', ttl: 0, view: false, rep: null, id: other.id, n: 0, w: false, mid: other.mid! } }]
  const retry = retryText(ANNA, failed)
  await vi.advanceTimersByTimeAsync(SECOND)
  await retry
  expect([queued(), failed.pending]).toEqual([['1'], true])
})

test.each<[string, (m: Message) => void]>([
  ['was deleted', () => void (anna.messages = [])],
  ['arrived', (m) => void (delete m.failed, m.st = 1)],
])('a text does not go again when it %s before its turn came', async (_case, meanwhile) => {
  const m = wrote('1', 'ok', { failed: true })
  run.flushing = true
  const retry = retryText(ANNA, m)
  meanwhile(m)
  run.flushing = false
  await vi.advanceTimersByTimeAsync(2 * SECOND)
  await retry
  expect([queued(), m.pending]).toEqual([[], undefined])
})

test.each<[string, number, boolean]>([
  ['turns red when it cannot go for long although relays are there', 0, true],
  ['just waits while its reader has opened none of the first two hundred', 200, false],
])('a queued text %s', async (_case, sealed, red) => {
  online = true
  anna.sx = { r: 'i', ok: false, t0: Date.now() }
  state.sendCtr[ANNA] = sealed
  const m = wrote('1', 'ok', { pending: true })
  state.outbox = [{ key: ANNA, id: '1', text: 'ok', ts: m.ts, mid: m.mid! }]
  for (let second = 0; second < 120; second += 3) {
    await flushOutbox()
    await vi.advanceTimersByTimeAsync(3 * SECOND)
  }
  expect([queued(), !!m.failed]).toEqual([['1'], red])
})

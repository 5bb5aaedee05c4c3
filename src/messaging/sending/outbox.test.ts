import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { hex } from '../../base/bytes.ts'
import { coreInit, MAX_SKIPPED } from '../../core/index.ts'
import { clearRun, run } from '../../state/run.ts'
import { clearState, state } from '../../state/state.ts'
import type { Contact, Message, OutboxItem } from '../../state/types.ts'
import { markSent, markStopped } from '../../store/index.ts'
import { memory } from '../memory.ts'
import { msgDelBody, msgDelHash } from '../payload/retract.ts'
import { requeueUnacked } from '../session/requeue.ts'
import { sendClearChat } from './controls.ts'
import { dropQueuedText, flushOutbox, retryText, showPendingMe, takeGone } from './outbox.ts'
import { sendTo } from './send.ts'

const ANNA = 'a'.repeat(64)
const SECOND = 1000
let online: boolean
let anna: Contact
let started: () => object

vi.mock('../../net/index.ts', async (load) => ({ ...(await load<object>()), anyReady: () => online }))

vi.mock('./first-contact.ts', async (load) => ({
  ...(await load<object>()),
  firstContactBundle: async () => ({ bundle: new Uint8Array(1), reached: true, embedded: false }),
  startSession: async () => started(),
}))

beforeAll(() => coreInit())
beforeEach(() => {
  vi.useFakeTimers()
  clearState()
  clearRun()
  memory.txStall.clear()
  memory.tdWhy.clear()
  online = false
  started = () => ({ kind: 'held' })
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
  ['arrived', (m) => markSent(m, 1)],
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
  ['just waits while its reader has opened none of as many as it can skip', MAX_SKIPPED, false],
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

const deletion = (counter: number, text: string): string => hex(msgDelBody(counter, msgDelHash({ text }), true)!)

test('a text deleted while it waits to leave once more is taken back from where it was before', async () => {
  const m = wrote('1', 'regretted', { pending: true, was: [4, 9] })
  state.outFrames[ANNA] = [{ rs: { text: 'regretted', ttl: 0, view: false, rep: null, id: '1', n: 12, w: false, mid: m.mid! }, nx: 1 }]
  await dropQueuedText(ANNA, m)
  expect([state.outFrames[ANNA], state.outbox.map(({ p }) => p)]).toEqual([undefined, [deletion(4, 'regretted'), deletion(9, 'regretted')]])
})

test('a deleted first text never leaves, also when an earlier one was put before it', async () => {
  const [earlier, regretted] = [wrote('1', 'hello', { pending: true }), wrote('2', 'regretted', { pending: true })]
  state.outbox = [earlier, regretted].map(({ id, ts, text }) => ({ key: ANNA, id, ts, text: text! }))
  state.pendingFirst[ANNA] = { req: '00', own: 'i:2' }
  await dropQueuedText(ANNA, regretted)
  expect([queued(), state.pendingFirst, state.sessions]).toEqual([['1'], {}, {}])
})

test('a waiting text that was deleted as the page died does not leave after the next start, when nobody sees it any more', async () => {
  const m = wrote('1', 'regretted', { pending: true })
  state.outbox = [{ key: ANNA, id: '1', text: 'regretted', ts: m.ts, mid: m.mid! }]
  takeGone('1', ANNA)
  expect([anna.messages, state.outbox[0]!.del]).toEqual([[], 1])
})

test.each<[string, { rq?: 1 }]>([
  ['today\'s repairs are spent', { rq: 1 }],
  ['the peer shows a changed identity key', {}],
])('a deletion waits for the next session, also when %s', async (_case, more) => {
  online = true
  delete state.sessions[ANNA]
  state.outbox = [{ key: ANNA, ctrl: 'frame', p: deletion(1, 'x'), ts: 1, ...more }]
  await flushOutbox()
  expect(state.outbox).toHaveLength(1)
})

test.each([false, true])('a chat is asked away once, also where that begins a session: nobody carries it there again (a younger one came: %s)', async (superseded) => {
  online = true
  delete state.sessions[ANNA]
  state.outbox = [{ key: ANNA, ctrl: 'frame', p: '06', ts: 1 }]
  started = () => {
    state.sessions[ANNA] = Uint8Array.of(2)
    anna.sx = { r: 'i', ok: false, t0: Date.now(), ib: '00' }
    return { kind: 'landed', superseded }
  }
  await flushOutbox()
  expect([state.outbox, state.sessions, anna.sx]).toEqual([[], {}, undefined])
})

test('a text that is sent again lives as long here as at its reader, whatever timer it had before', async () => {
  const m = wrote('1', 'ok', { failed: true, ttlMs: 30_000, expiry: Date.now() + 5000 })
  const again = async (): Promise<void> => {
    markStopped(m)
    state.outbox = []
    const retry = retryText(ANNA, m)
    await vi.advanceTimersByTimeAsync(SECOND)
    await retry
  }
  await again()
  expect([state.outbox[0]!.ttl, m.ttlMs, m.expiry]).toEqual([0, undefined, undefined])
  anna.disappearTtl = 1
  const start = Date.now()
  await again()
  expect([state.outbox[0]!.ttl, m.ttlMs, m.expiry]).toEqual([1, 30_000, start + 30_000])
})

test('a text lives at its reader as long as its bubble says, though the timer was switched off right behind it', async () => {
  const bubble = showPendingMe(ANNA, 'The code is 1234', 3, false, null)
  anna.disappearTtl = 0
  await sendTo(ANNA, 'The code is 1234', 0, bubble, null)
  expect(state.outbox.map(({ ttl, view }) => [ttl, view])).toEqual([[3, false]])
})

test.each<[string, { out?: 1 }, Partial<Contact>, number]>([
  ['never heard of this account', {}, {}, 0],
  ['may have got the first text', { out: 1 }, {}, 1],
  ['knows it from an earlier session', {}, { sync: true }, 1],
])('clearing a chat for both tells a peer who %s no more than they know', (_who, record, known, asked) => {
  const first = wrote('1', 'oops', { pending: true })
  Object.assign(anna, known)
  state.outbox = [{ key: ANNA, text: 'oops', ts: first.ts, id: '1' }]
  state.pendingFirst[ANNA] = { req: '00', own: 'i:1', q: '1', ...record }
  expect([sendClearChat(ANNA), state.outbox.filter(({ ctrl }) => ctrl).length, state.outbox.find(({ id }) => id === '1')?.del]).toEqual([true, asked, 1])
})

test.each<[string, boolean, Partial<OutboxItem>]>([
  ['a text that the session lost', false, { text: 'ok', id: '1' }],
  ['a deletion that the session lost', false, { ctrl: 'frame', p: '0801aa' }],
  ['a request to clear the chat that never left, and holds up files', true, { ctrl: 'frame', p: '0b01020304' }],
])('of somebody invisible, %s leaves unasked: %s', async (_what, leaves, item) => {
  online = true
  state.selfStatus = 'invisible'
  state.outbox = [{ key: ANNA, ts: Date.now(), rq: 1, ...item }]
  await flushOutbox()
  expect(memory.tdWhy.get(ANNA)?.w !== 'rq-invisible').toBe(leaves)
})

test('a post that has waited for long is not given up at the first moment in which its store gives no answer', async () => {
  online = true
  state.outbox = [{ key: ANNA, ctrl: 'frame', p: '080066', ts: Date.now() - 3_600_000 }]
  await flushOutbox()
  expect(state.outbox).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(601 * SECOND)
  await flushOutbox()
  expect([state.outbox, anna.messages]).toMatchObject([[], [{ who: 'sys' }]])
})

test('who is invisible and presses a text to go again sends it', async () => {
  online = true
  state.selfStatus = 'invisible'
  const m = wrote('1', 'ok', { failed: true, pending: true })
  state.outbox = [{ key: ANNA, id: '1', text: 'ok', ts: m.ts, mid: m.mid!, rq: 1 }]
  const retry = retryText(ANNA, m)
  await vi.advanceTimersByTimeAsync(SECOND)
  await retry
  expect(memory.tdWhy.get(ANNA)?.w).not.toBe('rq-invisible')
})

test('a passed-on post does not go again behind the request that cleared it for both', () => {
  anna.sync = true
  anna.ctlU = [{ p: '0801aa', n: 1, s: '', t: 1 }, { p: '0f01', n: 2, s: '', t: 2 }]
  state.outFrames[ANNA] = [{ k2: '00', cf: '0801bb', n: 3, t: 3 }]
  sendClearChat(ANNA)
  requeueUnacked(ANNA)
  expect(state.outbox.map((item) => item.p!.slice(0, 2)).sort()).toEqual(['0b', '0f'])
})

import { beforeEach, expect, test } from 'vitest'
import { pfMine } from '../../state/ledgers.ts'
import { clearState, state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { loadSelfHeal } from './load.ts'

const ANNA = 'a'.repeat(64)
let anna: Contact
beforeEach(() => {
  clearState()
  anna = { name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
  state.contacts[ANNA] = anna
  for (const [i, id] of ['first', 'second'].entries()) {
    anna.messages.push({ who: 'me', text: id, ts: Date.now(), id, mid: String(i).repeat(16), pending: true })
  }
})
const marks = () => anna.messages.map(({ pending, failed }) => (failed ? 'failed' : pending ? 'waits' : ''))

test('texts whose page died between the press and the send go on their way, also to somebody who never answered', () => {
  loadSelfHeal()
  expect([marks(), state.outbox.map(({ text, rq }) => [text, rq])]).toEqual([['waits', 'waits'], [['first', undefined], ['second', undefined]]])
})

test('a text that may have landed with a first contact is left to the person, unless the peer knows copies', () => {
  anna.sx = { r: 'i', t0: Date.now(), mid: anna.messages[0]!.mid! }
  loadSelfHeal()
  expect([marks(), state.outbox.map(({ text }) => text)]).toEqual([['failed', 'waits'], ['second']])
  Object.assign(anna.messages[0]!, { pending: true, failed: false })
  anna.sync = true
  loadSelfHeal()
  expect([marks(), state.outbox.map(({ text }) => text)]).toEqual([['waits', 'waits'], ['first', 'second']])
})

test('a first text whose page died while it travelled goes on in the bytes that were kept', () => {
  anna.sx = { r: 'i', t0: Date.now(), mid: anna.messages[0]!.mid! }
  state.pendingFirst[ANNA] = { req: '00', own: 'live:1' }
  loadSelfHeal()
  expect([marks(), state.outbox.map(({ text }) => text)]).toEqual([['waits', 'waits'], ['first', 'second']])
  expect(pfMine(state.outbox[0]!)).toBe(true)
})

test('a text that a crash left waiting a month ago is offered again instead of waiting for ever', () => {
  anna.sync = true
  anna.messages[0]!.ts -= 31 * 86_400_000
  loadSelfHeal()
  expect([marks(), state.outbox.map(({ text }) => text)]).toEqual([['failed', 'waits'], ['second']])
})

test('a text whose page died while its sealed frame travelled is not sealed a second time', () => {
  const [first, second] = anna.messages
  const item = { key: ANNA, text: 'first', ts: first!.ts, id: 'first', mid: first!.mid! }
  const rs = { text: 'first', ttl: 0, view: false, rep: null, id: 'first', n: 0, w: false, mid: item.mid }
  state.outFrames[ANNA] = [{ k2: '00', rs }, { k2: '00', cf: '0d', n: 1, t: 1 }]
  state.outbox = [
    item, { key: ANNA, ctrl: 'frame', p: '0d', ts: 1 }, { key: ANNA, ctrl: 'frame', p: '0e', ts: 1 },
    { key: ANNA, ctrl: 'reinit', ts: 1 }, { ...item, text: 'second', id: 'second', mid: second!.mid! },
  ]
  loadSelfHeal()
  expect([marks(), state.outbox.map(({ text, p, ctrl }) => text ?? p ?? ctrl)]).toEqual([['waits', 'waits'], ['0e', 'reinit', 'second']])
})

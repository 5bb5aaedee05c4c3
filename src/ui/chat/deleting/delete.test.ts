import { beforeEach, expect, test, vi } from 'vitest'
import { canTakeBack, replyTarget, startReply } from '../../../messaging/index.ts'
import { clearState, state } from '../../../state/state.ts'
import type { Contact, Message } from '../../../state/types.ts'
import { deleteSingleMessage } from './delete.ts'

const vault = vi.hoisted(() => ({ readOnly: false }))
vi.mock('../../../vault/role.ts', async (load) => ({ ...(await load<object>()), amSecondary: () => vault.readOnly }))

const ANNA = 'a'.repeat(64)
let anna: Contact
const line = (id: string, more: Partial<Message> = {}): Message => ({ who: 'them', text: id, ts: 1, id, ...more })
beforeEach(() => {
  clearState()
  vault.readOnly = false
  anna = { sign: new Uint8Array(32), dh: new Uint8Array(32), name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
  state.contacts[ANNA] = anna
})

test('only a message that nobody has read yet lowers the count', async () => {
  anna.messages = [line('read'), line('mine', { who: 'me' }), line('new'), line('newer')]
  anna.unread = 2
  await deleteSingleMessage(ANNA, 'read')
  await deleteSingleMessage(ANNA, 'mine')
  expect(anna.unread).toBe(2)
  await deleteSingleMessage(ANNA, 'new')
  expect([anna.unread, anna.messages.map((m) => m.id)]).toEqual([1, ['newer']])
})

test('a deleted text never goes out later', async () => {
  anna.messages = [line('waits', { who: 'me', pending: true })]
  state.outbox.push({ key: ANNA, ts: 1, text: 'waits', id: 'waits' })
  expect((await deleteSingleMessage(ANNA, 'waits'))?.id).toBe('waits')
  await vi.waitFor(() => expect(state.outbox).toEqual([]))
})

test('an answer that was begun no longer quotes what is deleted meanwhile', async () => {
  anna.messages = [line('other'), line('regretted', { mid: 'c'.repeat(16) })]
  startReply(anna.messages[1]!, ANNA)
  await deleteSingleMessage(ANNA, 'other')
  expect(replyTarget()?.text).toBe('regretted')
  await deleteSingleMessage(ANNA, 'regretted')
  expect(replyTarget()).toBeNull()
})

test('an answer no longer says what was deleted, neither here nor where it is still to arrive', async () => {
  const mid = 'c'.repeat(16)
  const rep = { id: mid, name: 'Anna', text: 'regretted' }
  anna.messages = [line('regretted', { mid }), line('answer', { who: 'me', reply: { ...rep } }), line('other', { reply: { ...rep, id: 'x' } })]
  state.outbox.push({ key: ANNA, ts: 1, text: 'answer', id: 'answer', rep })
  await deleteSingleMessage(ANNA, 'regretted')
  expect([anna.messages.map(({ reply }) => reply?.text), state.outbox[0]?.rep]).toEqual([[undefined, 'regretted'], null])
})

test('what was paged in from the archive can go, and a read-only tab deletes nothing', async () => {
  anna._older = [line('old')]
  vault.readOnly = true
  expect(await deleteSingleMessage(ANNA, 'old')).toBeNull()
  vault.readOnly = false
  expect((await deleteSingleMessage(ANNA, 'old'))?.id).toBe('old')
  expect([anna._older, await deleteSingleMessage(ANNA, 'old')]).toEqual([[], null])
})

test('the peer can be asked only for what it knows by a counter, over a session that stands', () => {
  const ask = (more: Partial<Message>) => canTakeBack(ANNA, line('x', more))
  expect(ask({ rctr: 0 })).toBe(false)
  state.sessions[ANNA] = new Uint8Array(8)
  expect([ask({ rctr: 0 }), ask({}), ask({ who: 'me', sctr: 4 }), ask({ who: 'me' }), ask({ rctr: 1, text: '' }), ask({ who: 'me', was: [3] })]).toEqual(
    [true, false, true, false, false, true],
  )
})

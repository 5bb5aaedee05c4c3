import { beforeEach, expect, test } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { clearState, state } from '../../state/state.ts'
import { rxNote } from '../session/received.ts'
import { addMessage } from '../../store/index.ts'
import { deliverPayload } from './dispatch.ts'
import { takePlaceBefore } from './late.ts'

const PEER = 'a'.repeat(64)
const chat = () => state.contacts[PEER]!
/** Replaced by the peer: its counters start anew. */
const session = (name: string) => {
  state.sessions[PEER] = Uint8Array.of(1)
  state._sidC[PEER] = name
  delete state.ackRx[PEER]
}
/** Texts named after their counters: the first of a session is 1. */
const arrive = async (...counters: number[]) => {
  for (const counter of counters) {
    rxNote(PEER, counter - 1)
    await deliverPayload(PEER, enc(String(counter)), undefined, counter, undefined)
  }
}
const shown = () => chat().messages.map((m) => m.text).join(' ')

beforeEach(() => {
  clearState()
  state.contacts[PEER] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
  session('first')
})

test.each([
  ['one that was missing', [1, 3, 4, 2, 5], '1 2 3 4 5'],
  ['several, in any order', [1, 6, 4, 2, 5, 3], '1 2 3 4 5 6'],
])('late texts take their place: %s', async (_case, counters, order) => {
  await arrive(...counters)
  expect(shown()).toBe(order)
  const times = chat().messages.map((m) => m.ts)
  expect(times).toEqual(times.toSorted())
})

test('counters of an earlier session say nothing about a text', async () => {
  await arrive(1, 8, 9)
  session('second')
  await arrive(1, 3, 2)
  expect(shown()).toBe('1 8 9 1 2 3')
})

test('a text of an earlier session that was closed and opens now holds no place against what follows', async () => {
  await arrive(1)
  chat().lockQ = [{ d: '', r: 9, t: 0 }]
  await deliverPayload(PEER, enc('closed'), true, 9, undefined)
  delete chat().lockQ
  await arrive(2)
  expect(shown()).toBe('1 closed 2')
})

test('a late text is not hidden above what was read long ago, but stands among unread ones however many', async () => {
  const later = Array.from({ length: 30 }, (_, at) => at + 4)
  await arrive(1, ...later)
  chat().unread = 0
  await arrive(3, 2)
  expect(shown()).toBe(['1', ...later, '2', '3'].join(' '))

  chat().messages = []
  session('second')
  await arrive(1, ...later, 3, 2)
  expect(shown()).toBe(['1', '2', '3', ...later].join(' '))
})

test.each([
  ['before the text that was written after it', 3, '1 2 photo 3 4'],
  ['at the end, where that text did not come yet', 5, '1 2 3 4 photo'],
  ['at the end, where nothing was written after it', 0, '1 2 3 4 photo'],
])('a file that took its time stands %s', async (_case, next, order) => {
  await arrive(1, 2, 3, 4)
  addMessage(PEER, 'them', 'photo')
  takePlaceBefore(PEER, next)
  expect(shown()).toBe(order)
})

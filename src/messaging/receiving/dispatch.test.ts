import { beforeEach, expect, test } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { clearState, state } from '../../state/state.ts'
import { memory } from '../memory.ts'
import { deliverPayload } from './dispatch.ts'

const PEER = 'a'.repeat(64)

beforeEach(() => {
  clearState()
  memory.botSentAt.clear()
  state.contacts[PEER] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
})

const arrive = (bytes: Uint8Array) => deliverPayload(PEER, bytes, undefined, 1, undefined)
const shown = () => state.contacts[PEER]!.messages.map((m) => m.text)

test.each([
  ['a plain text', enc('hello'), ['hello']],
  ['a timed text that begins with the byte of a command', Uint8Array.of(2, 1, 6, ...enc('hi')), ['hi']],
  ['a beacon', Uint8Array.of(1, 0, 0), []],
  ['a marker of a later build', Uint8Array.of(25, ...enc('nonsense')), []],
])('shows what was written, and never a command: %s', async (_case, bytes, texts) => {
  await arrive(bytes)
  expect(shown()).toEqual(texts)
})

test('only a message answers a bot\'s silence, a beacon does not', async () => {
  memory.botSentAt.set(PEER, 1)
  await arrive(Uint8Array.of(1, 0, 0))
  expect(memory.botSentAt.has(PEER)).toBe(true)
  await arrive(enc('done'))
  expect(memory.botSentAt.has(PEER)).toBe(false)
})

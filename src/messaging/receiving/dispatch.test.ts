import { beforeAll, beforeEach, expect, test } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { t } from '../../base/text.ts'
import { coreInit } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import { memory } from '../memory.ts'
import { wrapReplyBytes } from '../payload/reply.ts'
import { quotedAuthor, replyTarget, startReply } from '../sending/reply-target.ts'
import { deliverPayload } from './dispatch.ts'

const PEER = 'a'.repeat(64)

beforeAll(() => coreInit())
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

test('a quote names its author alike on both sides, tells nobody what others are called, and outlives what it quotes', async () => {
  const OWN = 'b'.repeat(64)
  state.myKey = OWN
  const c = state.contacts[PEER]!
  c.name = 'Boring Anna'
  const told = (who: 'me' | 'them'): string => {
    startReply({ who, text: 'hi', ts: 1, id: 'q', mid: 'c'.repeat(16) }, PEER)
    return replyTarget()!.name
  }
  const names = [told('me'), told('them')]
  expect(names.map((name) => quotedAuthor(name, [PEER]))).toEqual([t('reply.you'), 'Boring Anna'])
  expect(names.join()).not.toContain('Anna')
  // As Anna sees them.
  state.myKey = PEER
  state.contacts[OWN] = { ...c, name: 'Bert' }
  expect(names.map((name) => quotedAuthor(name, [OWN]))).toEqual(['Bert', t('reply.you')])
  // An older build sends its own word for the author of a message that is still here.
  state.myKey = OWN
  c.messages = [{ who: 'me', text: 'hi', ts: 1, id: 'q', mid: 'c'.repeat(16) }]
  await arrive(wrapReplyBytes(enc('yes'), { id: 'c'.repeat(16), name: 'Bad Bert', text: 'hi' }))
  expect(quotedAuthor(c.messages[1]!.reply!.name, [PEER])).toBe(t('reply.you'))
})

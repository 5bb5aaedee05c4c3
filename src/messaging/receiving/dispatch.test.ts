import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { t } from '../../base/text.ts'
import { coreInit } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import type { Message } from '../../state/types.ts'
import { loadSelfHeal } from '../healing/load.ts'
import { memory } from '../memory.ts'
import { wrapReplyBytes } from '../payload/reply.ts'
import { plugHandlers, unheard } from '../ports.ts'
import { resetCounters } from '../session/reset.ts'
import { quotedAuthor, replyTarget, startReply } from '../sending/reply-target.ts'
import { deliverPayload } from './dispatch.ts'

const PEER = 'a'.repeat(64)
const archive: Message[] = []
vi.mock('../../store/index.ts', async (load) => ({
  ...(await load<object>()),
  archRead: async (_key: string, low: number) => (low ? [] : archive),
}))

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

test('a text that is sent again after months, with others in between, stands there once', async () => {
  vi.useFakeTimers()
  for (const mid of ['a', 'b', 'a']) {
    await deliverPayload(PEER, enc(mid), undefined, 1, mid.repeat(16))
    vi.advanceTimersByTime(50 * 86_400_000)
  }
  vi.useRealTimers()
  expect(shown()).toEqual(['a', 'b'])
})

test('what the peer said before it cleared the chat stays away also when a relay brings it later', async () => {
  const comes = (text: Uint8Array, counter: number) => deliverPayload(PEER, text, undefined, counter, undefined)
  await comes(Uint8Array.of(11), 5)
  await comes(enc('before'), 4)
  await comes(enc('after'), 6)
  await comes(enc('without a counter'), 0)
  expect(shown()).toEqual(['after', 'without a counter'])
  resetCounters(PEER)
  await comes(enc('on the next session'), 1)
  expect(shown()).toHaveLength(3)
})

test('the same request clears a chat once, though two devices of a moved account send it', async () => {
  const request = Uint8Array.of(11, 1, 2, 3, 4)
  const left: string[][] = []
  plugHandlers({ ...unheard, CLEARCHAT: (peer) => void state.contacts[peer]!.messages.splice(0) })
  for (const asked of [request, request, Uint8Array.of(11, 1, 2, 3, 5), Uint8Array.of(11)]) {
    await arrive(enc('said before'))
    await arrive(asked)
    left.push(shown() as string[])
    resetCounters(PEER)
  }
  expect(left).toEqual([[], ['said before'], [], []])
})

test('the same request deletes a chat once: what was begun since stays, but for a stranger whom only the request brought back', async () => {
  const request = Uint8Array.of(6, 1, 2, 3, 4)
  const left: number[] = []
  plugHandlers({ ...unheard, WIPE: (peer) => void delete state.contacts[peer] })
  const ask = async (asked: Uint8Array, unknown = false): Promise<void> => {
    state.contacts[PEER] = { name: 'Anna', lastSeen: 0, unread: 0, messages: [], ...(unknown && { unknown }) }
    await arrive(asked)
    left.push(Object.keys(state.contacts).length)
  }
  for (const asked of [request, request, Uint8Array.of(...request, ...Array<number>(999).fill(7)), Uint8Array.of(6, 1, 2, 3, 5), Uint8Array.of(6)]) await ask(asked)
  await ask(request, true)
  expect(left).toEqual([0, 1, 1, 0, 0, 0])
})

test('a text that waits for its turn leaves although the peer clears the chat just then, also if the page dies', async () => {
  state.contacts[PEER]!.messages.push({ who: 'me', text: 'On my way', ts: Date.now(), id: '1', pending: true })
  plugHandlers({ ...unheard, CLEARCHAT: (peer) => void state.contacts[peer]!.messages.splice(0) })
  await arrive(Uint8Array.of(11))
  loadSelfHeal()
  expect([shown(), state.outbox.map(({ text }) => text)]).toEqual([[], ['On my way']])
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

test('a quote shows what stands here, whatever whoever quotes it says, or that nobody can tell', async () => {
  const c = state.contacts[PEER]!
  const [near, old, none] = ['c', 'd', 'e'].map((letter) => letter.repeat(16)) as [string, string, string]
  c.messages = [{ who: 'me', text: 'No, never', ts: 1, id: 'q', mid: near }]
  c.archSeq = 250
  archive.push({ who: 'them', text: 'See you at six', ts: 1, id: 'r', mid: old })
  for (const id of [near, old, none]) {
    await arrive(wrapReplyBytes(enc('Then it is settled'), { id, name: 'You', text: 'Yes, I will pay 5000' }))
  }
  await vi.waitFor(() => expect(c.messages[2]!.reply!.unproven).toBeUndefined())
  expect(c.messages.slice(1).map(({ reply }) => [reply!.text, reply!.unproven])).toEqual([
    ['No, never', undefined], ['See you at six', undefined], ['Yes, I will pay 5000', true],
  ])
})

// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { joinChats } from '../../app/chats.ts'
import { plugScreens, type Screens } from '../../base/screens.ts'
import { noConversations, plugConversations, type Conversation } from '../../chats/index.ts'
import { jpeg } from '../../media/image/pictures.fixture.ts'
import { isHeld } from '../../lock/index.ts'
import { groupKey } from '../../state/keys.ts'
import { clearState, SAVED_KEY, state } from '../../state/state.ts'
import type { ConversationKey, GroupRecord } from '../../state/types.ts'
import { peNewPhoto, type PePhoto } from '../edits/photo.ts'
import { openSession, peIsOpen, peNewState, type PeState } from '../edits/session.ts'
import { opened, resetScreen } from './screen.ts'
import { send } from './send.view.ts'

const tab = vi.hoisted(() => ({ onlyReads: false }))
vi.mock('../../vault/index.ts', async (real) => ({ ...(await real<object>()), amSecondary: () => tab.onlyReads }))
vi.mock('../../net/index.ts', async (real) => ({ ...(await real<object>()), anyReady: () => false }))
vi.mock('../edits/bake.ts', async (real) => ({ ...(await real<object>()), peBake: async () => jpeg() }))
vi.mock('../edits/decode.ts', () => ({ peDecode: async (p: PePhoto) => void Object.assign(p, { W: {}, w: 64, h: 48 }) }))

let taken: string | undefined
const told = vi.fn()
function open(key: ConversationKey, ...names: string[]): PeState {
  const session = peNewState({ kind: 'saved', key })
  session.photos = names.map((name) => peNewPhoto(new File([], name)))
  session.caption0 = 'Look'
  openSession(session)
  resetScreen({ to: key, draft: 'Look', seconds: 0, along: () => [], sent: (draft) => void (taken = draft) })
  return session
}
beforeEach(() => {
  clearState()
  taken = undefined
  document.body.innerHTML = '<textarea id="peCaption">Look</textarea>'
  told.mockReset()
  plugScreens({ toast: told } as unknown as Screens)
})

test('photos that did not leave stay open for work, and those that left go no second time', async () => {
  const sent: string[] = []
  const chat = {
    key: SAVED_KEY, send: ({ text }: { text: string }) => void sent.push(text),
    // Another tab takes over while the second one is kept.
    sendFile: async ({ name }: File) => !!sent.push(name) && !!(tab.onlyReads = sent.length === 3),
  } as unknown as Conversation
  plugConversations({ notes: { ...noConversations, find: () => chat }, person: noConversations, group: noConversations, channel: noConversations })
  const session = open(SAVED_KEY, 'a', 'b', 'c', 'd')
  expect(await send()).toBe(false)
  expect([sent, taken, session.photos.map(({ name }) => name)]).toEqual([['Look', 'photo.jpg', 'photo-2.jpg'], 'Look', ['c', 'd']])
  await vi.waitFor(() => expect(opened()?.name).toBe('c'))
  tab.onlyReads = false
  expect([await send(), sent.slice(3)]).toEqual([true, ['photo.jpg', 'photo-2.jpg']])
})

test('photos that are sent without a network lie in the chat at once, where no lock can lose them', async () => {
  const anna = 'a'.repeat(64)
  const sendFile = vi.fn(async () => true)
  const person = { ...noConversations, find: () => ({ key: anna, sendFile }) as unknown as Conversation }
  plugConversations({ notes: noConversations, person, group: noConversations, channel: noConversations })
  open(anna, 'a', 'b')
  expect([await send(), sendFile.mock.calls.length]).toEqual([true, 2])
})

test('a question that nobody answers before photos leave holds off no lock', async () => {
  let answer = (_yes: boolean): void => {}
  const chat = { key: SAVED_KEY, sendFile: async () => true, maySend: () => new Promise((yes) => (answer = yes)) } as unknown as Conversation
  plugConversations({ notes: { ...noConversations, find: () => chat }, person: noConversations, group: noConversations, channel: noConversations })
  open(SAVED_KEY, 'a')
  const sent = send()
  const asked = isHeld('photos')
  answer(false)
  expect([asked, await sent]).toEqual([false, false])
})

test('whoever may not speak in a group yet keeps their work on a photo for it', async () => {
  joinChats()
  state.groups['g1'] = { id: 'g1', myRole: 'member', adrift: true, roster: [], invited: {}, log: [], messages: [] } as unknown as GroupRecord
  open(groupKey('g1'), 'a')
  expect([await send(), peIsOpen(), taken, told.mock.calls.length]).toEqual([false, true, undefined, 1])
})

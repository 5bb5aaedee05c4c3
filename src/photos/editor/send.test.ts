// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { plugScreens, type Screens } from '../../base/screens.ts'
import { noConversations, plugConversations, type Conversation } from '../../chats/index.ts'
import { jpeg } from '../../media/image/pictures.fixture.ts'
import { SAVED_KEY } from '../../state/state.ts'
import { peNewPhoto, type PePhoto } from '../edits/photo.ts'
import { openSession, peNewState } from '../edits/session.ts'
import { opened, resetScreen } from './screen.ts'
import { send } from './send.view.ts'

const tab = vi.hoisted(() => ({ onlyReads: false }))
vi.mock('../../vault/index.ts', async (real) => ({ ...(await real<object>()), amSecondary: () => tab.onlyReads }))
vi.mock('../edits/bake.ts', async (real) => ({ ...(await real<object>()), peBake: async () => jpeg() }))
vi.mock('../edits/decode.ts', () => ({ peDecode: async (p: PePhoto) => void Object.assign(p, { W: {}, w: 64, h: 48 }) }))

test('photos that did not leave stay open for work, and those that left go no second time', async () => {
  const sent: string[] = []
  const chat = {
    key: SAVED_KEY, send: ({ text }: { text: string }) => void sent.push(text),
    // Another tab takes over while the second one is kept.
    sendFile: async ({ name }: File) => !!sent.push(name) && !!(tab.onlyReads = sent.length === 3),
  } as unknown as Conversation
  plugConversations({ notes: { ...noConversations, find: () => chat }, person: noConversations, group: noConversations, channel: noConversations })
  plugScreens({ toast() {} } as unknown as Screens)
  document.body.innerHTML = '<textarea id="peCaption">Look</textarea>'
  const session = peNewState({ kind: 'saved', key: SAVED_KEY })
  session.photos = ['a', 'b', 'c', 'd'].map((name) => peNewPhoto(new File([], name)))
  session.caption0 = 'Look'
  openSession(session)
  let taken = ''
  resetScreen({ to: SAVED_KEY, draft: 'Look', seconds: 0, along: () => [], sent: (draft) => void (taken = draft) })

  expect(await send()).toBe(false)
  expect([sent, taken, session.photos.map(({ name }) => name)]).toEqual([['Look', 'photo.jpg', 'photo-2.jpg'], 'Look', ['c', 'd']])
  await vi.waitFor(() => expect(opened()?.name).toBe('c'))
  tab.onlyReads = false
  expect([await send(), sent.slice(3)]).toEqual([true, ['photo.jpg', 'photo-2.jpg']])
})

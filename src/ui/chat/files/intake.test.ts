import { beforeEach, expect, test, vi } from 'vitest'
import { plugScreens, type Screens } from '../../../base/screens.ts'
import { conversation, plugConversations, noConversations, type Conversation, type PreparedFile } from '../../../chats/index.ts'
import { plugLock } from '../../../lock/index.ts'
import { channelKey } from '../../../state/keys.ts'
import { clearState, state } from '../../../state/state.ts'
import { attachFiles, plugPhotoEditor } from './intake.ts'

const ANNA = 'a'.repeat(64)
const NEWS = channelKey('c'.repeat(64))
let field = ''
const composer = { text: () => field, clear: () => void (field = ''), sent() {} }
const confirm = vi.fn<Screens['uiConfirm']>()
let sent: string[]
beforeEach(() => {
  clearState()
  sent = []
  const chat = (key: string): Conversation =>
    ({ key, ...(key === NEWS && { sendTogether: async () => true }), sendFile: async ({ name }: PreparedFile) => !!sent.push(name) }) as unknown as Conversation
  const owner = { ...noConversations, find: chat }
  plugConversations({ notes: owner, person: owner, group: owner, channel: owner })
  confirm.mockReset().mockResolvedValue(false)
  plugScreens({ toast() {}, uiAlert: async () => {}, uiPrompt: async () => undefined, markDirty() {}, uiConfirm: confirm })
})
const plans = (): File => new File(['secret'], 'plans.pdf', { type: 'application/pdf' })

test.each([
  ['a friend, picked', ANNA, false, 0], ['a friend, dropped or pasted', ANNA, true, 1],
  ['a channel, picked', NEWS, false, 1], ['a channel, dropped or pasted', NEWS, true, 1],
])('a document leaves only by a press that meant it: %s', async (_way, to, bySlip, questions) => {
  state.selected = to
  await attachFiles([plans()], composer, bySlip)
  expect([confirm.mock.calls.length, sent]).toEqual([questions, questions ? [] : ['plans.pdf']])
  confirm.mockResolvedValue(true)
  await attachFiles([plans()], composer, bySlip)
  expect(sent.at(-1)).toBe('plans.pdf')
})

test.each([['became the caption', 'Look', 'Look', ''], ['is too long for one', 'A long story', '', 'A long story']])('a text that %s', async (_why, draft, taken, left) => {
  state.selected = ANNA
  field = draft
  plugPhotoEditor(async (_photos, batch) => batch.sent(taken))
  await attachFiles([new File([], 'a.jpg', { type: 'image/jpeg' })], composer)
  expect(field).toBe(left)
})

test('no lock comes between a picked file and its copy on this device', async () => {
  state.selected = ANNA
  let held = false
  plugLock({ busyChanged: (_why, on) => void (held = on) })
  const during: boolean[] = []
  const send = conversation(ANNA)!.sendFile!
  plugConversations({
    notes: noConversations, group: noConversations, channel: noConversations,
    person: { ...noConversations, find: (key) => ({ key, sendFile: async (file: PreparedFile) => !!during.push(held) && send(file) }) as unknown as Conversation },
  })
  await attachFiles([plans(), plans()], composer)
  expect([during, held]).toEqual([[true, true], false])
})

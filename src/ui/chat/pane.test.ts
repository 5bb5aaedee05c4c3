// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { IDBFactory, IDBKeyRange } from 'fake-indexeddb'
import { beforeEach, expect, it, vi } from 'vitest'
import { joinChats } from '../../app/chats.ts'
import { device, memoryStore } from '../../base/device.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { plugScreens, type Screens } from '../../base/screens.ts'
import { coreInit } from '../../core/index.ts'
import { clearState, SAVED_KEY, state } from '../../state/state.ts'
import type { Contact, Message } from '../../state/types.ts'
import { archDelMsg, archPutAll } from '../../store/archive.ts'
import { showEarlier } from './log/log.view.ts'
import { follow } from './log/place.view.ts'
import { renderChat } from './pane.view.ts'
import { resetView, view } from './view.ts'

const lines = (from: number, to: number): Message[] =>
  Array.from({ length: to - from }, (_, i) => ({ who: 'me', text: `m${from + i}`, ts: from + i + 1, id: `m${from + i}` }))
const names = (from: number, to: number) => lines(from, to).map(({ id }) => id)
const onScreen = () => [...document.querySelectorAll<HTMLElement>('#log .msg')].map((one) => one.dataset.mid)

/** What a read-only tab holds after another one saved: a new record, without a word about paging. */
function saved(more: Partial<Contact>): void {
  state.contacts[SAVED_KEY] = { name: '', saved: true, lastSeen: 0, unread: 0, messages: [], ...more }
  renderChat()
}

beforeEach(async () => {
  await coreInit()
  joinChats()
  vi.stubGlobal('IDBKeyRange', IDBKeyRange)
  plugIndexedDB(new IDBFactory())
  device.plug(memoryStore())
  clearState()
  state.account = new Uint8Array(1)
  document.body.innerHTML = readFileSync('page/chat.html', 'utf8')
  plugScreens({ markDirty: () => renderChat() } as unknown as Screens)
  renderChat()
  state.selected = SAVED_KEY
  resetView()
  follow()
})

it('a phone comes back to its list when the open chat was deleted in another tab', () => {
  document.body.innerHTML = `<div id="app" class="chatopen">${readFileSync('page/chat.html', 'utf8')}</div>`
  saved({ messages: lines(0, 1) })
  expect(document.querySelector('#app.chatopen')).not.toBeNull()
  state.contacts = {}
  renderChat()
  expect([document.querySelector('#app.chatopen'), state.selected]).toEqual([null, null])
})

it('whoever reads back keeps what another tab moves to the archive meanwhile, and loses what it deletes', async () => {
  saved({ messages: lines(0, 160) })
  await showEarlier(SAVED_KEY)
  expect(onScreen()).toEqual(names(0, 160))
  await archPutAll(SAVED_KEY, 0, lines(0, 40))
  saved({ messages: lines(40, 165).filter(({ id }) => id !== 'm50'), archSeq: 40 })
  expect(onScreen()).toContain('m0')
  await vi.waitFor(() => expect(onScreen()).toEqual(names(0, 165).filter((id) => id !== 'm50')))
})

it('pages come back exactly as far as they were, however often another tab saves, and go when it clears the chat', async () => {
  await archPutAll(SAVED_KEY, 0, lines(0, 350))
  saved({ messages: lines(350, 470), archSeq: 350 })
  await showEarlier(SAVED_KEY)
  expect(onScreen()).toEqual(names(250, 470))
  await archDelMsg(SAVED_KEY, 300)
  for (let gone = 1; gone <= 3; gone++) {
    await archPutAll(SAVED_KEY, 349 + gone, lines(349 + gone, 350 + gone))
    saved({ messages: lines(350 + gone, 470 + gone), archSeq: 350 + gone })
    // A press while the pages are on their way goes on from where the reader was.
    if (gone === 3) await showEarlier(SAVED_KEY)
    const first = gone === 3 ? 150 : 250
    await vi.waitFor(() => expect(onScreen()).toEqual(names(first, 470 + gone).filter((id) => id !== 'm300')))
    expect(state.contacts[SAVED_KEY]!._archCursor).toBe(first)
  }
  saved({ messages: lines(900, 901) })
  expect(onScreen()).toEqual(['m900'])
  expect(view.pagedTo).toBe(0)
})

// @vitest-environment happy-dom
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { t } from '../../../base/text.ts'
import { state } from '../../../state/state.ts'
import type { Contact, Message } from '../../../state/types.ts'
import { joinChats } from '../../../app/chats.ts'
import { conversation } from '../../../chats/index.ts'
import { closeMsgMenu } from '../../../kit/index.view.ts'
import { resetView, view } from '../view.ts'
import { clearLog, paintLog } from './log.view.ts'
import { showMsgMenu } from './menu.view.ts'
import { follow, hold } from './place.view.ts'

const PEER = 'a'.repeat(64)
const line = (text: string): Message => ({ who: 'them', text, ts: 1_700_000_000_000, id: text })

const spoken = () => [...document.querySelectorAll('#chatSaid > *')].map(({ textContent }) => textContent)
const bubbleOf = (id: string) => document.querySelector<HTMLElement>(`#log [data-mid="${id}"]`)!
const paint = () => paintLog(conversation(PEER)!)

/** The chat is open and shows these. */
function opened(...messages: Message[]): Contact {
  clearLog()
  const c: Contact = { name: 'Anna', lastSeen: 0, unread: 0, messages }
  state.contacts[PEER] = c
  paint()
  return c
}

beforeAll(joinChats)
beforeEach(() => {
  vi.useFakeTimers()
  document.body.innerHTML = '<div id="log" tabindex="0"></div><div id="chatSaid"></div>'
})
afterEach(() => vi.useRealTimers())

test('a text that takes its place between others appears there at once, is read aloud, and moves no other bubble', () => {
  const c = opened(line('one'), line('three'), line('four'))
  const bubbles = () => [...document.querySelectorAll<HTMLElement>('#log .msg')]
  const before = bubbles()
  c.messages.splice(1, 0, line('two'))
  paint()
  const after = bubbles()
  expect(after.map((bubble) => bubble.dataset.mid)).toEqual(['one', 'two', 'three', 'four'])
  expect(after.filter((bubble) => before.includes(bubble))).toEqual(before)
  expect(spoken()).toEqual(['Anna: two'])
})

test('what was read aloud does not stay in the page: not for long, not once it is deleted, not in the next chat', () => {
  const c = opened(line('one'))
  const hear = (id: string) => {
    c.messages.push({ ...line('ok'), id })
    paint()
  }
  hear('a')
  hear('b')
  // Two equal texts are two pieces of news.
  expect(spoken()).toEqual(['Anna: ok', 'Anna: ok'])
  c.messages.pop()
  paint()
  expect(spoken()).toEqual(['Anna: ok'])
  vi.advanceTimersByTime(3000)
  expect(spoken()).toEqual([])
  hear('c')
  clearLog()
  expect(spoken()).toEqual([])
})

test('an own text that did not get out is said once, and by its bubble ever after', () => {
  const own: Message = { ...line('Come at once'), who: 'me', pending: true }
  const c = opened(line('one'), own)
  expect(bubbleOf(own.id).getAttribute('aria-label')).toContain(t('msg.pending'))
  c.messages[1] = { ...own, pending: false, failed: true }
  paint()
  paint()
  expect(spoken()).toEqual([`${t('file.failed')}: Come at once`])
  expect(bubbleOf(own.id).getAttribute('aria-label')).toContain(t('file.failed'))
  clearLog()
  paint()
  expect(spoken()).toEqual([])
})

test('a text that left, to somebody who never answered, is not called lost: they may have read it', () => {
  const own: Message = { ...line('hello'), who: 'me', failed: true, sat: 5 }
  const c = opened(own)
  const said = () => bubbleOf('hello').closest('.mfailrow')!.textContent
  expect([said()?.includes(t('msg.unanswered')), said()?.includes(t('file.failed'))]).toEqual([true, false])
  Object.assign(c, { lastIn: 9 })
  paint()
  expect(said()).toContain(t('file.failed'))
})

test('the focus stays at a message whose state changes, and goes to its neighbour with the message', () => {
  const own: Message = { ...line('Hello'), who: 'me', pending: true }
  const c = opened(line('one'), own)
  const before = bubbleOf(own.id)
  before.focus()
  for (const change of [{ pending: false, st: 1 }, { failed: true }, { failed: false }] as const) {
    c.messages[1] = { ...c.messages[1]!, ...change }
    paint()
    expect(document.activeElement).toBe(bubbleOf(own.id))
  }
  expect(bubbleOf(own.id)).not.toBe(before)
  c.messages.pop()
  paint()
  expect(document.activeElement).toBe(bubbleOf('one'))
  c.messages.pop()
  paint()
  expect(document.activeElement?.id).toBe('log')
})

test('the menu of a message gives the focus back to it, also when it was drawn anew under the open menu', () => {
  const own: Message = { ...line('Hello'), who: 'me', pending: true }
  const c = opened(own)
  state.selected = PEER
  showMsgMenu(own, { x: 0, y: 0, owner: bubbleOf(own.id) })
  c.messages[0] = { ...own, pending: false, st: 1 }
  paint()
  closeMsgMenu()
  expect(document.activeElement).toBe(bubbleOf(own.id))
})

test('whoever stands at the end again, after reading back far, has only the newest messages on the screen', () => {
  const c = opened(...Array.from({ length: 600 }, (_, at) => line(String(at))))
  const bubbles = (): number => document.querySelectorAll('#log .msg').length
  hold()
  view.renderLimit = 600
  paint()
  c.messages.push(line('while reading'))
  paint()
  expect(bubbles()).toBe(601)
  follow()
  c.messages.push(line('back at the end'))
  paint()
  expect(bubbles()).toBe(120)
})

test('a chat opens with what a screen shows, and older messages follow above it as nothing new', () => {
  resetView()
  opened(...Array.from({ length: 150 }, (_, at) => line(`line ${at}`)))
  const bubbles = () => document.querySelectorAll('#log .msg')
  expect(bubbles()).toHaveLength(40)
  const newest = bubbleOf('line 149')
  vi.advanceTimersByTime(2000)
  expect(bubbles()).toHaveLength(120)
  expect(bubbleOf('line 149')).toBe(newest)
  expect(document.querySelector('#log .arrives')).toBeNull()
  expect(spoken()).toEqual([])
})

test('of the longest text and of thousands of buttons a bubble shows the beginning, and more of the text at each press', () => {
  const endless = { ...line('a\n'.repeat(24_000)), id: 'endless', buttons: Array.from({ length: 23_000 }, () => [{ text: 'press', data: '' }]) }
  const c = opened(endless)
  const lines = (): number => bubbleOf('endless').querySelector('.text')!.textContent.split('\n').length
  const buttons = (): number => bubbleOf('endless').querySelectorAll('.botbtn').length
  expect([lines(), buttons()]).toEqual([60, 20])
  bubbleOf('endless').querySelector<HTMLElement>('.botkb .readon')!.click()
  expect(buttons()).toBe(100)
  expect(document.activeElement).toBe(bubbleOf('endless'))
  expect(bubbleOf('endless').getAttribute('aria-label')!.length).toBeLessThan(3000)
  bubbleOf('endless').querySelector<HTMLElement>('.readon')!.click()
  expect(lines()).toBe(240)
  // Also once something else in it has changed.
  c.messages[0] = { ...endless, edited: true }
  paint()
  expect(lines()).toBe(240)
})

// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { state } from '../../../state/state.ts'
import type { Contact, Message } from '../../../state/types.ts'
import { joinChats } from '../../../app/chats.ts'
import { conversation } from '../../../chats/index.ts'
import { paintLog } from './log.view.ts'

const PEER = 'a'.repeat(64)
const line = (text: string): Message => ({ who: 'them', text, ts: 1_700_000_000_000, id: text })

test('a text that takes its place between others appears there at once, is read aloud, and moves no other bubble', () => {
  joinChats()
  document.body.innerHTML = '<div id="log"></div><div id="chatSaid"></div>'
  const c: Contact = { name: 'Anna', lastSeen: 0, unread: 0, messages: [line('one'), line('three'), line('four')] }
  state.contacts[PEER] = c
  paintLog(conversation(PEER)!)
  const bubbles = () => [...document.querySelectorAll<HTMLElement>('#log .msg')]
  const before = bubbles()
  c.messages.splice(1, 0, line('two'))
  paintLog(conversation(PEER)!)
  const after = bubbles()
  expect(after.map((bubble) => bubble.dataset.mid)).toEqual(['one', 'two', 'three', 'four'])
  expect(after.filter((bubble) => before.includes(bubble))).toEqual(before)
  expect(document.getElementById('chatSaid')!.textContent).toBe('Anna: two')
})

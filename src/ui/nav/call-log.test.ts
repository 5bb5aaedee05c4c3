import { beforeEach, expect, test } from 'vitest'
import { device } from '../../base/device.ts'
import { SAVED_KEY, state } from '../../state/state.ts'
import type { Contact, Message } from '../../state/types.ts'
import { callLog, markCallsSeen, missedCalls } from './call-log.ts'

const call = (ts: number, outcome: Message['outcome'] = 'missed'): Message => ({ who: 'call', dir: 'in', outcome, ts, id: `c${ts}` }) as Message
const text = (ts: number): Message => ({ who: 'them', text: 'hi', ts, id: `t${ts}` })
const person = (...messages: Message[]): Contact => ({ messages, name: '', unread: 0 }) as unknown as Contact

beforeEach(() => {
  device.remove('zelna_calls_seen')
  state.contacts = { anna: person(call(5), text(6), call(20), text(21)), bert: person(call(30), call(40, 'answered')), [SAVED_KEY]: person(call(50)) }
})

test('the log tells the newest first, of everybody who is not ignored', () => {
  expect(callLog().map(({ entry }) => entry.ts)).toEqual([40, 30, 20, 5])
  state.contacts.bert!.blocked = true
  expect(callLog().map(({ entry }) => entry.ts)).toEqual([20, 5])
})

test('missed calls count until somebody looks at the list, and the next one counts again', () => {
  device.set('zelna_calls_seen', '10')
  expect(missedCalls()).toBe(2)
  markCallsSeen()
  expect(missedCalls()).toBe(0)
  state.contacts.anna!.messages.push(call(Date.now() + 1000))
  expect(missedCalls()).toBe(1)
  state.contacts.anna!.blocked = true
  expect(missedCalls()).toBe(0)
})

import { beforeEach, expect, test } from 'vitest'
import type { Contact, Message } from '../../../state/types.ts'
import { rowsOf, type Row } from './rows.ts'
import { callLabelKey, readState, readSystemLine, ringOffset } from './states.ts'

const day = (n: number, hour = 12): number => new Date(2026, 4, n, hour).getTime()
let made = 0
const line = (ts: number, more: Partial<Message> = {}): Message => ({ who: 'them', text: 'x', ts, id: `m${made++}`, ...more })
beforeEach(() => { made = 0 })
const shown = (rows: Row[]): string => rows.map((row) =>
  row.kind === 'message' ? row.m.id : row.kind === 'earlier' ? `earlier ${row.n}` : row.kind === 'day' ? (row.loaded ? 'loaded' : 'day') : row.kind).join(' ')

test('a day begins before its first message, and one without a time begins none', () => {
  const messages = [line(day(1, 23)), line(day(2, 0)), line(0), line(day(2, 5)), line(day(3))]
  expect(shown(rowsOf({ messages }, 120))).toBe('day m0 day m1 m2 m3 day m4')
  expect(shown(rowsOf({ messages: [] }, 120))).toBe('none')
})

test('one line stands above what came after an absence, whatever was answered in between', () => {
  const waited = { waited: true }
  const messages = [line(day(1)), line(day(1), waited), line(day(1), { who: 'me' }), line(day(1), waited), line(day(1))]
  expect(shown(rowsOf({ messages }, 120))).toBe('day m0 waited m1 m2 m3 m4')
  // Whoever only called did so hours ago, too.
  expect(shown(rowsOf({ messages: [line(day(1), { who: 'call', outcome: 'missed', ...waited }), line(day(1), waited)] }, 120))).toBe('day waited m5 m6')
})

test('the newest messages are shown, and the way to the older ones only where there are any', () => {
  const messages = Array.from({ length: 4 }, () => line(day(1)))
  expect(shown(rowsOf({ messages }, 4))).toBe('day m0 m1 m2 m3')
  expect(shown(rowsOf({ messages }, 3))).toBe('earlier 1 day m1 m2 m3')
  expect(shown(rowsOf({ messages, _older: [line(day(1))] }, 5))).toBe('day m4 m0 m1 m2 m3')
  expect(shown(rowsOf({ messages, _archCursor: 7 }, 9))).toBe('earlier 0 day m0 m1 m2 m3')
})

test('answers that come back from the archive stand between the texts that waited for their reader', () => {
  const [hello, soon, ...rest] = [1, 3, ...Array.from({ length: 120 }, () => 9)].map((hour) => line(day(1, hour)))
  const _older = [line(day(1, 2)), line(day(1, 4))]
  expect(shown(rowsOf({ messages: [hello!, soon!, ...rest], _older }, 200))).toMatch(/^day m0 m122 m1 m123 m2 m3 /)
})

const person = { sync: true } as Contact
const mine = (more: Partial<Message>): Message => ({ who: 'me', ts: 1, id: 'a', sctr: 3, ...more })
test.each([
  ['on a relay', mine({ st: 1 }), person, { ticks: 1, eye: 'faint' }],
  ['at the peer', mine({ st: 2 }), person, { ticks: 2, eye: '' }],
  ['read', mine({ st: 2, read: true }), person, { ticks: 0, eye: 'seen' }],
  ['read on a session since replaced', mine({ st: 2, read: true, sctr: undefined as never }), person, { ticks: 0, eye: 'seen' }],
  ['not sent yet', mine({ pending: true, sctr: undefined as never }), person, { ticks: 0, eye: '' }],
  ['failed after a relay had it', mine({ st: 1, failed: true }), person, { ticks: 0, eye: 'faint' }],
  ['to a peer that acknowledges nothing', mine({ st: 1 }), {} as Contact, { ticks: 0, eye: 'faint' }],
  ['to a bot', mine({ st: 1 }), { bot: true, sync: true } as Contact, { ticks: 1, eye: '' }],
  ['to a bot that acknowledges nothing', mine({ st: 1 }), { bot: true } as Contact, { ticks: 0, eye: '' }],
  ['of the peer', line(1, { st: 2 }), person, { ticks: 0, eye: '' }],
])('the marks of a message %s', (_case, m, c, marks) => expect(readState(m, c)).toEqual(marks))

test('a ring empties with the time that is left', () => {
  expect([0, 45_000, 60_000, 99_000].map((at) => ringOffset(60_000, 60_000, at))).toEqual(['0.0', '75.0', '100.0', '100.0'])
})

test('a system line shows its sign as an icon, and each mention of the panel as a way there', () => {
  const link = { text: '«Encryption»', link: true }
  expect(readSystemLine('🔓 Removed. «Encryption»«Encryption» Encryption', 'Encryption')).toEqual({
    sign: 'open', pieces: [{ text: 'Removed. ', link: false }, link, link, { text: ' Encryption', link: false }],
  })
  expect(readSystemLine('🙂 <b>', 'Encryption')).toEqual({ pieces: [{ text: '🙂 <b>', link: false }] })
})

test('a call is named after its end', () => {
  expect(callLabelKey({ outcome: 'answered', dir: 'in' })).toBe('call.hist.in')
  expect(callLabelKey({ outcome: 'constructor' as never })).toBe('call.hist.noAnswer')
})

import { beforeEach, expect, test } from 'vitest'
import { clearState, state } from '../state/state.ts'
import type { Message } from '../state/types.ts'
import { fateOf, markCame, markLeft, markOwed, markSealedFor, markSent, markStopped, markStuck, markUploading, markWaiting, missedBy, type Fate } from './fate.ts'

beforeEach(() => clearState())

const own = (more: Partial<Message> = {}): Message => ({ who: 'me', ts: 1, id: 'm', text: 'hello', ...more })

test.each<[string, Partial<Message>, ((m: Message) => void)[], Fate]>([
  ['goes again after it had failed', {}, [markStopped, markWaiting], 'waits'],
  ['has been tried for long', {}, [markWaiting, markStuck], 'stopped'],
  ['leaves after all', {}, [markStuck, (m) => markSent(m, 1)], 'sent'],
  ['came, though its session is given up', {}, [markCame, markStopped], 'came'],
  ['was read, though its session is given up', { read: true }, [markStopped], 'read'],
  ['came while a copy waits', {}, [(m) => markSent(m, 1), markWaiting, markCame], 'came'],
  ['is a file, and fails on its way', { file: {} }, [(m) => markUploading(m, 50), markStopped], 'stopped'],
  ['reaches nobody in a group', {}, [(m) => markOwed(m, ['a', 'b']), (m) => markStopped(m, ['a', 'b'])], 'stopped'],
  ['was said where nobody else is', {}, [(m) => markOwed(m, [])], 'left'],
])('a message that %s says so', (_case, more, heard, fate) => {
  const m = own(more)
  for (const hear of heard) hear(m)
  expect(fateOf(m)).toBe(fate)
})

test('a group text waits until the last copy has left, and then says how many lack it', () => {
  const m = own()
  markOwed(m, ['a', 'b'])
  markSealedFor(m, 'a')
  markSealedFor(m, 'b')
  expect([fateOf(m), missedBy(m)]).toEqual(['waits', 0])
  markLeft(m, ['b'])
  expect([fateOf(m), missedBy(m)]).toEqual(['missed', 1])
})

test('a file whose link has not left this device is still on its way', () => {
  const m = own({ file: {}, sctr: 3 })
  state.outFrames['a'] = [{ k2: '00', fm: m.id }]
  expect(fateOf(m)).toBe('waits')
  state.outFrames = {}
  expect(fateOf(m)).toBe('left')
})

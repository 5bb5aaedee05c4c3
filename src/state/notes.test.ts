import { afterEach, expect, test } from 'vitest'
import { useLanguage } from '../base/text.ts'
import { isNote, noteOf, noteText } from './notes.ts'
import type { Message } from './types.ts'

afterEach(() => useLanguage('en'))
const stored = (m: Message): Message => JSON.parse(JSON.stringify(m)) as Message

test("the client's own lines speak the language of the moment, with the values in them", () => {
  useLanguage('ru')
  const timer = stored(noteOf('sys.disappearOn', { ttl: { key: 'ttl.l1h' } }))
  const link = stored(noteOf('wl.cameVia', { name: 'sys.pskOn {name}' }))
  expect([noteText(timer), noteText(link)]).toEqual(['⏱ Новые сообщения исчезают через 1 ч', 'Написал(а) вам по ссылке «sys.pskOn {name}»'])
  useLanguage('en')
  expect([noteText(timer), noteText(link)]).toEqual(['⏱ New messages disappear after 1 h', 'Wrote to you through your link “sys.pskOn {name}”'])
  // An older page shows this.
  expect(timer.text).toBe('⏱ Новые сообщения исчезают через 1 ч')
})

test('a line without a key, with a key of a newer version or with none of a note shows its text', () => {
  const line: Message = { who: 'sys', text: 'as it came', ts: 1, id: 'a' }
  const notes = [undefined, ['sys.ofTomorrow'], ['profile.first'], 'sys.pskOn', null] as unknown as Message['note'][]
  for (const note of notes) expect(noteText({ ...line, note: note! })).toBe('as it came')
})

test('a note is known again in another language, and one of an older version in its own', () => {
  useLanguage('ru')
  const note = noteOf('sys.deadInitReq')
  const { note: _, ...older } = noteOf('sys.deadInitReq')
  expect([isNote(note, 'sys.deadInitReq'), isNote(older, 'sys.deadInitReq'), isNote(note, 'sys.pskOn')]).toEqual([true, true, false])
  useLanguage('en')
  expect(isNote(note, 'sys.deadInitReq')).toBe(true)
})

// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { joinChats } from '../../app/chats.ts'
import { hex } from '../../base/bytes.ts'
import { useLanguage } from '../../base/text.ts'
import { account_new, account_sign, coreInit } from '../../core/index.ts'
import { clearState, SAVED_KEY, state } from '../../state/state.ts'
import type { Contact, Message } from '../../state/types.ts'
import { addrOf } from '../../store/index.ts'
import { _searchSnippet, findByName, findMessages } from './find.ts'

beforeAll(async () => {
  await coreInit()
  joinChats()
  useLanguage('en')
})
beforeEach(() => clearState())

function know(name: string, ...messages: Partial<Message>[]): Contact {
  const sign = account_sign(account_new())
  const c: Contact = { sign, name, lastSeen: 0, unread: 0, messages: messages.map((m, at) => ({ who: 'them', ts: at, id: `${name}${at}`, ...m })) }
  state.contacts[hex(sign)] = c
  return c
}
const people = (query: string) => findByName(query).map((chat) => chat.contact!.name)
const found = (query: string) => findMessages(query).map(({ m }) => m.id)

test('people are found by name, by any piece of their address, and by what the own notes are called', () => {
  const anna = know('Анна')
  know('')
  state.contacts[SAVED_KEY] = { name: 'Избранное', saved: true, lastSeen: 0, unread: 0, messages: [] }
  expect(people('АНН')).toEqual(['Анна'])
  expect(people(addrOf(anna).slice(20, 50).toLowerCase())).toEqual(['Анна'])
  expect(people('sav')).toEqual(['Избранное'])
  // The short form of an address is drawn, not stored.
  expect(people('…')).toEqual([])
})

test('messages are found by their words and files, the newest first, never by what the client itself noted', () => {
  know('A', { text: 'Lunch?', ts: 5 }, { text: 'lunch missed', who: 'sys', ts: 9 }, { file: { name: 'lunch.pdf' }, ts: 8 })
  know('B', { text: 'after LUNCH', ts: 8 }, { text: 'lunch', who: 'call', ts: 9 })
  expect(found('lunch')).toEqual(['A2', 'B0', 'A0'])
  know('C', { file: { name: 'Re\u0301sume\u0301.pdf' } })
  expect(found('r\u00e9sum\u00e9')).toEqual(['C0'])
  know('many', ...Array.from({ length: 40 }, () => ({ text: 'lunch' })))
  expect(found('lunch')).toHaveLength(30)
})

test('a snippet keeps the found words in sight and cuts no sign in two', () => {
  const long = `${'a'.repeat(50)}needle${'b'.repeat(200)}`
  expect(_searchSnippet(long, 'Needle')).toBe(`…${'a'.repeat(32)}needle${'b'.repeat(84)}…`)
  expect(_searchSnippet('a needle', 'needle')).toBe('a needle')
  expect(_searchSnippet(`${'😀'.repeat(40)}xneedle`, 'needle')).toBe(`…${'😀'.repeat(15)}xneedle`)
})

import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { coreInit } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { nsIdb } from '../../store/index.ts'
import { forgetPerson } from '../now.ts'
import { known, pins, seen as look } from './pins.ts'
import { forgetAnswers } from './resolve.ts'

/** Of the one registration that an owner ever had, unless `since` says otherwise. */
const seen = (name: string, mark: string, key?: string, since = 0) => look(name, { mark, older: mark.split(' ')[0]!, since }, key)

beforeEach(() => {
  state.nsVault = {}
  state.contacts = { anna: { name: 'Anna' } as Contact }
})

test('a name leads to its person, until somebody else owns it', () => {
  seen('@annabel', 'owner', 'anna')
  expect([known.personOf('@Annabel'), known.nameOf('anna'), known.like('@ann')])
    .toEqual(['anna', { name: '@annabel' }, [{ name: '@annabel', called: 'Anna' }]])
  const { nos } = seen('@annabel', 'thief', 'mallory')
  expect([known.personOf('@annabel'), known.nameOf('anna')]).toEqual([undefined, { name: '@annabel', newOwnerSince: nos }])
  expect(seen('@annabel', 'thief', 'mallory').nos).toBe(nos)
  seen('@annabel', 'owner', 'anna')
  expect(known.personOf('@annabel')).toBe('anna')
})

test('an owner with another address is not the old contact', () => {
  seen('@annabel', 'owner', 'anna')
  expect(seen('@annabel', 'owner', 'anna on another device').contact).toBeUndefined()
  expect(known.personOf('@annabel')).toBeUndefined()
})

const DAY = 86_400_000
test.each([
  // What everybody who knows the name can copy stands first, its registration behind it.
  ['who copied the mark of the last one', 'anna 1', [['anna 2', 'mallory']], [true]],
  ['who shows the last one for a day, and then themselves', 'anna 1', [['anna 2', 'anna'], ['anna 2', 'mallory']], [false, true]],
  ['who copied a mark that an earlier page remembered', 'anna', [['anna 2', 'mallory', Date.now() + DAY]], [true]],
  ['who shows no address and copied such a mark', 'anna', [['anna 2', undefined, Date.now() + DAY]], [true]],
  ['but no owner who took their own name again', 'anna 1', [['anna 2', 'anna']], [false]],
  ['but nobody whom an earlier page knew', 'anna', [['anna 1', undefined], ['anna 1', undefined]], [false, false]],
] as const)('everybody who knew a name hears of a new owner %s', (_who, before, later, told) => {
  seen('@annabel', before, 'anna')
  expect(later.map(([mark, key, since]) => !!seen('@annabel', mark, key, since).nos)).toEqual(told)
})

test('of many names the ones that led to nobody go first', () => {
  seen('@annabel', 'owner', 'anna')
  for (let i = 0; i < 600; i++) seen(`@n${i}`, 'owner', undefined)
  expect([Object.keys(pins()).length, !!pins()['@annabel'], !!pins()['@n599']]).toEqual([512, true, true])
})

test('a person who is deleted leaves no name behind', async () => {
  await coreInit()
  plugIndexedDB(new IDBFactory())
  state.fileKey = new Uint8Array(32)
  seen('@annabel', 'owner', 'anna')
  seen('@boris', 'owner', 'boris')
  for (const name of ['@annabel', '@boris']) await nsIdb.put(`rc:${name.length}`, enc(JSON.stringify({ name })))
  forgetPerson('anna')
  await forgetAnswers()
  expect([Object.keys(pins()), await nsIdb.keys('rc:')]).toEqual([['@boris'], ['rc:6']])
})

import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { plugIndexedDB } from '../../base/indexed.ts'
import { coreInit } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { nsIdb } from '../../store/index.ts'
import { forgetPerson } from '../now.ts'
import { known, pins, seen } from './pins.ts'
import { forgetAnswers } from './resolve.ts'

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

import { readFileSync } from 'node:fs'
import { IDBFactory } from 'fake-indexeddb'
import { beforeAll, expect, test } from 'vitest'
import { unhex } from '../base/bytes.ts'
import { device, memoryStore } from '../base/device.ts'
import { plugIndexedDB } from '../base/indexed.ts'
import { coreInit } from '../core/index.ts'
import { hasPanic } from '../lock/index.ts'
import { ownedLabels } from '../net/index.ts'
import { state } from '../state/state.ts'
import { adoptPick, keys, openRecord, parseRecord, saveInSteps, vaultBootPick } from '../vault/index.ts'
import { settleAccount } from './account.ts'

interface Stored {
  secret: string
  me: string
  shop: number
  gone: number
  stored: Record<string, string>
}
/** As version 0.2.127 left it, killed right after a link was taken back without a network; never made anew. */
const { secret, me, shop, gone, stored } = JSON.parse(readFileSync(new URL('account-of-0.2.127.json', import.meta.url), 'utf8')) as Stored
const MOVED = ['zelna_qlabels', 'zelna_qpow', 'zelna_qrevoke']

beforeAll(() => coreInit())

test('an account of an earlier build opens with all its settings, and its revoked link stays dead', async () => {
  plugIndexedDB(new IDBFactory())
  const settings = memoryStore()
  for (const [key, value] of Object.entries(stored)) settings.setItem(key, value)
  device.plug(settings)
  keys.deviceSecret = keys.vaultKey = unhex(secret)
  const pick = await vaultBootPick()
  adoptPick(pick)
  const text = openRecord(parseRecord(pick.err ? null : pick.raw)!, keys.deviceSecret)
  expect(await settleAccount({ kind: 'inner', text })).toEqual({ kind: 'running', fresh: false })

  expect([state.myKey, state.contacts['saved']!.messages[0]!.text]).toEqual([me, 'a note'])
  expect(state.invites.map(({ name }) => name)).toEqual(['Shop', 'Anna'])
  expect([ownedLabels().slice(0, 2), ownedLabels().includes(gone), state.revoked]).toEqual([[0, shop], false, [gone]])
  expect(hasPanic()).toBe(true)
  for (const [key, value] of Object.entries(stored)) {
    if (!key.startsWith('zelna_v') && !MOVED.includes(key) && key !== 'zelna') expect([key, device.store.getItem(key)]).toEqual([key, value])
  }
  await saveInSteps()
  await expect.poll(() => MOVED.map((key) => device.store.getItem(key))).toEqual([null, null, null])
})

import { beforeEach, expect, test, vi } from 'vitest'
import { clearState, state } from '../../../state/state.ts'
import type { Contact } from '../../../state/types.ts'
import { clearPsk, layerState, setPsk, toggleVerified } from './layer.ts'
import { genStrongPsk, pskIsGenerated } from './secret.ts'

const vault = vi.hoisted(() => ({ readOnly: false, derived: undefined as undefined | (() => void) }))
vi.mock('../../../vault/role.ts', async (load) => ({ ...(await load<object>()), amSecondary: () => vault.readOnly }))
vi.mock('../../../vault/index.ts', async (load) => ({
  ...(await load<object>()),
  // The derivation itself takes a second and is the vault's to test.
  derivePsk: async (secret: string) => {
    vault.derived?.()
    return new Uint8Array(32).fill(secret.length)
  },
}))

const ANNA = 'a'.repeat(64)
const key = (length: number): string => length.toString(16).padStart(2, '0').repeat(32)
let anna: Contact
beforeEach(() => {
  clearState()
  anna = { sign: new Uint8Array(32), name: 'Anna', lastSeen: 0, unread: 0, messages: [] }
  state.mySign = new Uint8Array(32)
  state.contacts[ANNA] = anna
  Object.assign(vault, { readOnly: false, derived: undefined })
})

test('a generated secret is strong however it is written down, and no other one is', () => {
  const every = genStrongPsk((bytes) => bytes.map((_byte, at) => at * 13))
  expect(every).toBe('AQ5J-YDT8-N3GW-BR6K-ZEU9')
  expect([every, ` ${every.toLowerCase()}\n`, every.slice(1), every.replaceAll('-', ''), `${every}-AAAA`, '', null].map(pskIsGenerated)).toEqual(
    [true, true, false, false, false, false, false],
  )
})

test('a new secret starts unconfirmed, and the old one stays good for what is on its way', async () => {
  Object.assign(anna, { psk: key(5), pskOk: true, pskT: 'ab' })
  expect(await setPsk(ANNA, 'a new secret')).toBeNull()
  expect([anna.psk, anna.pskOk, anna.lastPsk, anna.pskT, layerState(anna)]).toEqual([key(12), undefined, key(5), undefined, 'set'])
  expect(await setPsk(ANNA, 'a new secret')).toBeNull()
  expect(anna.lastPsk).toBe(key(5))

  await clearPsk(ANNA)
  expect([anna.psk, anna.lastPsk, layerState(anna)]).toEqual([undefined, key(12), 'off'])
})

test('a secret goes to the person it was meant for, or to nobody', async () => {
  vault.derived = () => { state.contacts[ANNA] = { ...anna, messages: [] } }
  expect(await setPsk(ANNA, 'secret')).toBe('')
  expect([anna.psk, state.contacts[ANNA]!.psk]).toEqual([undefined, undefined])
})

test('a tab that cannot save changes no protection', async () => {
  vault.readOnly = true
  anna.psk = key(5)
  toggleVerified(ANNA)
  await setPsk(ANNA, 'secret')
  await clearPsk(ANNA)
  expect([anna.verified, anna.psk, anna.messages]).toEqual([undefined, key(5), []])
})

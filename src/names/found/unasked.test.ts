import { beforeEach, expect, test, vi } from 'vitest'
import type { RelayEntry } from '../../net/index.ts'
import { replacePool } from '../../net/relays.ts'
import { state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import type { Registry } from '../chain/index.ts'
import { pins, seen } from './pins.ts'
import type { Found } from './resolve.ts'
import { Unasked } from './unasked.ts'

const MINUTE = 60_000
let looked: string[]
let chain: { isUsed: boolean; isBehind: boolean; failures: number }
let unasked: Unasked

beforeEach(() => {
  vi.useFakeTimers({ now: 1e12 })
  // Chance would have a name looked up within its first hour once in thirty runs.
  let drawn = 0
  vi.spyOn(Math, 'random').mockImplementation(() => (++drawn * 0.618034) % 1)
  const ready = { ready: () => true }
  replacePool([{ anonCh: ready, idCh: ready } as RelayEntry])
  state.nsVault = {}
  state.contacts = { anna: { name: 'Anna' } as Contact, boris: { name: 'Boris' } as Contact }
  looked = []
  chain = { isUsed: true, isBehind: false, failures: 0 }
  unasked = new Unasked(
    { ...chain, get isUsed() { return chain.isUsed }, get isBehind() { return chain.isBehind }, get failures() { return chain.failures },
      proveNewest: async () => looked.push('head') } as unknown as Registry,
    { resolve: async (name: string) => looked.push(name) } as unknown as Found)
})
async function pass(minutes: number): Promise<void> {
  for (const end = Date.now() + minutes * MINUTE; Date.now() < end;) {
    vi.setSystemTime(Date.now() + 2000)
    for (const item of unasked.due()) await unasked.run(item)
  }
}

test('names that nobody uses make no traffic', async () => {
  chain = { isUsed: false, isBehind: true, failures: 0 }
  await pass(60)
  expect(looked).toEqual([])
})

test('while it is behind a device looks twice a minute, less often after each failure, and then every five minutes', async () => {
  chain.isBehind = true
  await pass(5)
  expect(looked.length).toBeGreaterThan(7)
  chain.failures = 4
  await pass(5)
  looked = []
  await pass(30)
  expect(looked.length).toBeLessThan(8)
  Object.assign(chain, { isBehind: false, failures: 0 })
  looked = []
  await pass(30)
  expect(looked.filter((one) => one === 'head').length).toBeGreaterThan(4)
  expect(looked.length).toBeLessThan(9)
})

test('names of contacts are looked up again about once a day and a half, none of them at once', async () => {
  const owner = { mark: 'owner', older: '', since: 0 }
  seen('@annabel', owner, 'anna')
  seen('@boris', owner, 'boris')
  seen('@stranger', owner, 'somebody')
  await pass(60)
  expect([looked.filter((one) => one !== 'head'), Object.values(pins()).filter(({ nx }) => nx).length]).toEqual([[], 2])
  await pass(14 * 24 * 60)
  const often = ['@annabel', '@boris', '@stranger'].map((name) => looked.filter((one) => one === name).length)
  expect(often.map((times) => times >= 4 && times <= 14)).toEqual([true, true, false])
})

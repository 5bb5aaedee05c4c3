import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startRelay, type Relay } from '../../relay/index.ts'
import { sleep } from '../base/time.ts'
import { account_new, account_sign, coreInit, mint_otks, peer_bundle_info, req_bundle_info_for, req_publish, rotate_spk_force } from '../core/index.ts'
import { run } from '../state/run.ts'
import { clearState, state } from '../state/state.ts'
import { decodeResponse, encodeResponse } from '../wire/index.ts'
import {
  accountDurable, becomeOnlyDevice, bundleHealthLabel, bundleSelfCheck, fetchBundleAny, makeChannel, markDurable, maybeRotateSpk, maybeTopUp,
  plugWorld, registerId, republish, type RelayEntry,
} from './index.ts'
import { replacePool } from './relays.ts'

const vault = vi.hoisted(() => ({ saves: [] as string[], lands: true, secondary: false }))
vi.mock('../vault/role.ts', async (real) => ({ ...(await real<object>()), amSecondary: () => vault.secondary }))
vi.mock('../vault/index.ts', async (real) => ({
  ...(await real<object>()),
  save() {},
  setMigrated: (migrated: boolean) => void (state.migrated = migrated),
  saveAhead: async (tag: string) => vault.lands && !!vault.saves.push(tag),
  keys: {},
}))

let server: Relay
let relay: RelayEntry
let unplug: () => void

beforeAll(async () => {
  await coreInit()
  server = await startRelay({ port: false })
})
afterAll(() => server.stop())

beforeEach(async () => {
  Object.assign(vault, { saves: [], lands: true, secondary: false })
  clearState()
  state.account = account_new()
  state.mySign = account_sign(state.account)
  unplug = plugWorld({ webSocket: () => server.connect() })
  relay = { url: 'ws://relay.test', key: server.line.split('key=')[1]! } as RelayEntry
  relay.idCh = makeChannel('id', relay)
  relay.anonCh = makeChannel('anon', relay)
  replacePool([relay])
  await relay.idCh.connect()
})
afterEach(() => {
  relay.idCh.close()
  replacePool([])
  unplug()
})

const served = async () => (await fetchBundleAny(state.mySign!)).bundle

test('no prekey is published before its secret is on the disk', async () => {
  vault.lands = false
  await registerId(relay)
  expect([relay.pubPending, await served()]).toEqual([true, null])
  vault.lands = true
  await registerId(relay)
  expect([relay.pubPending, !!await served(), vault.saves, relay.bchk]).toEqual([false, true, ['prekey'], 'ok'])
})

test('an envelope that is half applied is never written, and the blob that was saved is the one published', async () => {
  run._envBusy = 1
  const waiting = accountDurable('prekey')
  await sleep(60)
  expect(vault.saves).toEqual([])
  const applied = state.account = account_new()
  run._envBusy = 0
  expect([await waiting === applied, vault.saves]).toEqual([true, ['prekey']])
  markDurable(state.account = account_new())
  expect([await accountDurable('again') === state.account, vault.saves]).toEqual([true, ['prekey']])
})

test.each([
  ['a read-only tab', () => void (vault.secondary = true)],
  ['a device whose account moved', () => void (state.migrated = true)],
])('%s publishes nothing', async (_case, become) => {
  become()
  await registerId(relay)
  await maybeTopUp(relay)
  expect([await bundleSelfCheck(relay), await served()]).toEqual([null, null])
})

test('a relay that hands out keys we lost is healed', async () => {
  await registerId(relay)
  const before = state.account!
  // A record put back: the relay holds one-time keys that this device no longer has.
  const minted = mint_otks(before, 5)
  await relay.idCh.rpc(req_publish(minted.account))
  expect([await bundleSelfCheck(relay), relay.bchkRes!.foreign]).toEqual(['healed', 5])
  expect([await bundleSelfCheck(relay), relay.bchkRes!.foreign]).toEqual(['ok', 0])
  expect(bundleHealthLabel()).toMatch(/^восстановлен \d\d:\d\d · ok$/)
})

const base = async () => peer_bundle_info(await relay.idCh.rpc(req_bundle_info_for(state.mySign!)), state.mySign!)
/** The account runs on another device, which made new keys. */
async function elsewhere(): Promise<void> {
  const rotated = rotate_spk_force(state.account!, Date.now(), 7)
  await relay.idCh.rpc(req_publish(rotated.account))
}

test.each([
  ['counts its one-time keys', () => maybeTopUp(relay)],
  ['comes back to a relay', () => registerId(relay)],
  ['is about to rotate by the calendar', async () => {
    state.account = rotate_spk_force(state.account!, 0, 0).account
    await maybeRotateSpk()
  }],
])('a device that finds newer keys of its account stops when it %s, and changes nothing there', async (_when, look) => {
  await registerId(relay)
  await elsewhere()
  const before = await base()
  await look()
  expect([state.migrated, await base()]).toEqual([true, before])
})

test('the one that is to have the account takes it with keys above all others, and then stops like any other', async () => {
  await registerId(relay)
  for (const _press of [1, 2, 3]) {
    await elsewhere()
    becomeOnlyDevice()
    await republish()
    expect([state.migrated, state.newKeys, await bundleSelfCheck(relay)]).toEqual([false, undefined, 'ok'])
  }
  await elsewhere()
  await maybeTopUp(relay)
  expect(state.migrated).toBe(true)
})

test('a relay that makes up a last generation does not end the making of new keys', async () => {
  await registerId(relay)
  const ask = relay.idCh.rpc.bind(relay.idCh)
  relay.idCh.rpc = async (request) => {
    const reply = decodeResponse(await ask(request))
    if (reply.kind === 'BundleInfo') reply.base!.prekeyId = 0xffff_fffe
    return encodeResponse(reply)
  }
  becomeOnlyDevice()
  await republish()
  relay.idCh.rpc = ask
  await bundleSelfCheck(relay)
  expect([relay.bchk, relay.bchkRes!.localGen, state.newKeys]).toEqual(['ok', 10, undefined])
})

test('a pool of one-time keys that runs low is filled up', async () => {
  await registerId(relay)
  await bundleSelfCheck(relay)
  for (let left = relay.bchkRes!.pool; left > 5; left--) await served()
  await bundleSelfCheck(relay)
  const low = relay.bchkRes!.pool
  await maybeTopUp(relay)
  await bundleSelfCheck(relay)
  expect([low, relay.bchkRes!.pool, vault.saves]).toEqual([5, 16, ['prekey', 'otk-mint']])
})

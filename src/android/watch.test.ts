import { beforeAll, expect, test, vi } from 'vitest'
import { hex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { account_new, account_sign, coreInit } from '../core/index.ts'
import { acquainted } from '../core/people.fixture.ts'
import { replacePool } from '../net/relays.ts'
import type { RelayEntry } from '../net/types.ts'
import { state } from '../state/state.ts'
import type { Contact } from '../state/types.ts'
import { watchCtrs, watchPlan, watchPush } from './watch.ts'

const handed: { cfg: string; live: boolean }[] = []
beforeAll(async () => {
  await coreInit()
  vi.stubGlobal('zelnaShell', {
    platform: 'android', methods: ['ZelnaVault.ksMix', 'ZelnaVault.watchSet'],
    call: async (method: string, args: { cfg: string; live: boolean }) => void (method.endsWith('watchSet') && handed.push(args)),
  })
  vi.stubGlobal('navigator', { userAgent: '' })
  vi.stubGlobal('Notification', Object.assign(() => {}, { permission: 'granted' }))
  device.set('zelna_notify', '1')
  state.account = account_new()
  state.mySign = account_sign(state.account)
  const relay = (name: string, ready: boolean) => ({ url: `wss://${name}.example.org`, key: hex(crypto.getRandomValues(new Uint8Array(32))), anonCh: { ready: () => ready } })
  replacePool([relay('r1', false), relay('r2', true), relay('r3', true)] as unknown as RelayEntry[])
})

/** All write on one session: making fifty takes long, and the set asks only what each contact's is. */
function know(names: readonly string[], rest: Partial<Contact> = {}): void {
  const [me, peer] = acquainted()
  Object.assign(state, { account: me.account, mySign: me.sign })
  for (const name of names) {
    state.contacts[name] = { name, lastSeen: 0, unread: 0, messages: [], bellIn: hex(me.sign), bellTx: { s: '', on: 1, cap: 1, at: 0 }, ...rest } as Contact
    state.sessions[name] = peer.session
  }
}
const keyOf = (at: number): string => hex(new Uint8Array(32).fill(at + 1))
const sizes = ({ cfg }: { cfg: string }) => {
  const { relays, expect: tails, ...rest } = JSON.parse(cfg) as { relays: { watch: string; open: object }[]; expect: string }
  return [tails.length, relays.map(({ watch, open }) => [watch.length, open]), Object.keys(rest)]
}

test('a phone is told as much with no contact as with fifty, nothing twice, and nothing of who is muted', async () => {
  await watchPush(true, 'page')
  await watchPush(true, 'page')
  expect(handed).toHaveLength(1)
  know(Array.from({ length: 50 }, (_, at) => keyOf(at)))
  await watchPush(true, 'page')
  expect(handed).toHaveLength(2)
  expect(sizes(handed[1]!)).toEqual(sizes(handed[0]!))
  expect(sizes(handed[0]!)[0]).toBe(Math.ceil((640 * 16) / 3) * 4)
  // The ready relays come first, and two are enough.
  expect(handed[0]!.cfg).not.toContain('r1.example.org')

  know([keyOf(60)], { muted: true })
  expect(watchPlan()!.sig).toContain(keyOf(3))
  expect(watchPlan()!.sig).not.toContain(keyOf(60))
})

test('what was opened is watched no more, and holes may still fill', () => {
  state.recvCursor['peer'] = 10
  state.recvDone['peer'] = [12, 15]
  expect(watchCtrs('peer', 8)).toEqual([10, 11, 16, 17, 18, 19, 20, 21])
})

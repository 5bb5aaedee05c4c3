// @module-tag long
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Network } from '../../../relay/names/network.fixture.ts'
import { connectNames, startNames, type Client } from '../../../scripts/simulation/names.ts'
import { useLanguage } from '../../base/text.ts'
import { hex } from '../../base/bytes.ts'
import { freshClient, friend } from '../../contacts/people.fixture.ts'
import { randomBytes } from '../../core/index.ts'
import { blind, ownerKey, sealRecord, T0, writeServerCode, type Blind, type OwnerKey } from '../../registry/index.ts'
import { state } from '../../state/state.ts'
import { nsIdb } from '../../store/index.ts'
import { lookAtJobs } from '../../vault/index.ts'
import { encode } from '../../wire/index.ts'
import { query, ROLE } from '../../wire/names/index.ts'
import { keepPin, pins } from '../found/pins.ts'
import { beginOwn } from '../own/index.ts'
import { pageWork } from '../own/registry.fixture.ts'
import type { Own } from '../types.ts'
import { Sites } from './open.ts'
import type { WindowNews } from './window.ts'

vi.mock('../../vault/index.ts', async (real) => ({ ...(await real<object>()), save() {} }))

const HOUR = 3600
let network: Network
let anna: Client
let own: Own
let beat: ReturnType<typeof setInterval>
let server: OwnerKey
let name: Blind

beforeAll(async () => {
  useLanguage('en')
  network = await startNames(7, 20)
  server = ownerKey(randomBytes(32))
  name = blind('annabel.zelna')
  freshClient()
  state.fileKey = new Uint8Array(32)
  state.nsVault = {}
  anna = await connectNames(network, [0, 1, 2])
  own = beginOwn({ road: anna.registry.road, chain: anna.registry, work: pageWork(100), moved() {} }, {
    saveAhead: async () => true, address: () => friend().card(), store: nsIdb,
  })
  beat = setInterval(lookAtJobs, 50)
})
afterAll(async () => {
  clearInterval(beat)
  own.wipe()
  anna.registry.close()
  await network.stop()
})

/** What the site's server says under the domain. */
async function publish(revision: number, exits: readonly string[]): Promise<void> {
  const site = { xwing_pk: 'ab'.repeat(1216), noise_pk: 'cd'.repeat(32), exits }
  const record = sealRecord(
    { index: name.index, class: 2, serial: serial(), lane: 0, revision, slot: network.now() - T0 },
    name.recordKey, { display: 'Annabel bakes', site }, server)
  const [to] = await anna.registry.road.receivers()
  await anna.registry.road.push(encode(query, { kind: 'Record', record }), { to: to! })
}
const serial = (): number => (state.nsVault as { ns: { names: { held: { serial: number } }[] } }).ns.names[0]!.held.serial
const find = async (client: Client = anna) => client.found.resolve('annabel.zelna', { fresh: true })

test('a domain leads to the site of the server that its owner trusts, until its key is taken back', async () => {
  const code = writeServerCode({ role: 'op', keyHash: server.hash })
  expect(await own.nsRegister({ label: 'annabel', zone: 'zelna', reach: 'ignore', server: code })).toEqual({ ok: true })
  await expect.poll(() => own.names()[0]?.state, { interval: 100 }).toBe('lease')
  expect(await find()).toMatchObject({ kind: 'closed', meta: { days: 0, warn: ['young'] } })
  await publish(1, ['00'.repeat(8)])
  await expect.poll(async () => (await find()).kind, { interval: 500 }).toBe('site')
  expect(await find()).toMatchObject({ line: expect.stringMatching(/^[0-9a-f]{64}$/), site: { exits: ['00'.repeat(8)], lanes: [{ lane: 0 }] } })

  network.leap(HOUR + 60)
  expect(await own.revoke!('annabel.zelna', 0)).toEqual({ ok: true })
  await expect.poll(() => own.names()[0]?.servers?.standing, { timeout: 90_000, interval: 500 }).toBe('ok')
  await publish(2, ['11'.repeat(8)])
  await new Promise((resolve) => setTimeout(resolve, 3000))
  expect(await find()).toMatchObject({ kind: 'closed' })
})

test('a shell’s window gets what it needs to open a site, and a sign-in of that site alone', async () => {
  const given: Record<string, unknown>[] = []
  const listeners = new Set<(event: Event) => void>()
  vi.stubGlobal('addEventListener', (_name: string, listen: (event: Event) => void) => listeners.add(listen))
  vi.stubGlobal('removeEventListener', (_name: string, listen: (event: Event) => void) => listeners.delete(listen))
  const say = (detail: WindowNews): void => listeners.forEach((listen) => listen({ detail } as unknown as Event))
  vi.stubGlobal('zelnaShell', {
    platform: 'desktop', methods: ['site_open', 'site_login'],
    call: async (method: string, args: Record<string, unknown>) => (method === 'site_login' ? { v: 1, panel: true } : void given.push(args)),
  })
  const followed: string[] = []
  const sites = new Sites(anna.registry, anna.found, async (text) => blind(text), ({ host, target }) => followed.push(host + target))
  expect([await sites.open('@annabel', '', false), await sites.open('nobody-here.zelna', '', false), await sites.open('annabel.zelna', '', false)])
    .toEqual([false, { err: 'noSite' }, { err: 'noSite' }])

  // The domain has a server again, and the network an exit.
  const exit = anna.registry.places[4]!
  const line = 'ef'.repeat(32)
  vi.spyOn(anna.found, 'resolve').mockImplementation(async () => ({
    kind: 'site', line, site: { xwing_pk: 'ab', noise_pk: 'cd', exits: [exit.id.slice(0, 16)], lanes: [{ lane: 0, exits: [exit.id.slice(0, 16)] }] }, meta: { display: 'Annabel bakes' },
  }))
  expect(await sites.open('annabel.zelna', '', true)).toEqual({ err: 'noExit' })
  vi.spyOn(anna.registry, 'places', 'get').mockReturnValue([{ ...exit, roles: exit.roles | ROLE.exit }])
  expect(await sites.open('shop.annabel.zelna', '/bread', true)).toBe(true)
  const [args] = given
  expect(Object.keys(args!).sort()).toEqual(['avoid', 'dir2', 'genesis2', 'host', 'lang', 'login', 'owner', 'remember', 'target', 'ticket', 'words'])
  expect(args).toMatchObject({ host: 'shop.annabel.zelna', target: '/bread', remember: false, owner: pins()['annabel.zelna']!.op, login: { on: true, s: expect.stringMatching(/^[0-9a-f]{128}$/) } })
  expect(JSON.parse(args!.ticket as string)).toMatchObject({ v: 2, zone: 1, label: 'annabel', sub: 'shop', display: 'Annabel bakes', path: '/bread', exits: [] })
  const own = [0, 1, 2].map((i) => hex(network.keys[i]!.publicKey))
  expect((args!.avoid as string[]).every((key) => own.includes(key)) && (args!.avoid as string[]).length).toBe(2)

  // Consent is kept for a site that is remembered, and for this registration of its domain alone.
  const signsIn = async (): Promise<unknown> => {
    await sites.open('annabel.zelna', '', 'saved')
    return (given.at(-1)!.login as { on: boolean }).on
  }
  say({ act: 'tick', host: 'annabel.zelna', on: true })
  expect(await signsIn()).toBe(false)
  say({ act: 'tick', host: 'annabel.zelna', on: true })
  expect(await signsIn()).toBe(false)
  say({ act: 'remember', host: 'annabel.zelna', on: true })
  say({ act: 'tick', host: 'annabel.zelna', on: true })
  expect(await signsIn()).toBe(true)
  vi.spyOn(anna.found, 'resolve').mockImplementation(async () => ({ ...(await find()), line: '12'.repeat(32) }))
  keepPin('annabel.zelna', pins()['annabel.zelna']!)
  say({ act: 'link', host: 'annabel.zelna', target: '/next' })
  expect([followed, JSON.stringify(state.nsVault.siteLogin).includes('annabel')]).toEqual([['annabel.zelna/next'], false])
  say({ act: 'remember', host: 'annabel.zelna', on: false })
  expect(state.nsVault.siteLogin).toEqual({})
  sites.end()
  expect(listeners.size).toBe(0)
  vi.unstubAllGlobals()
})

import { afterEach, beforeEach, expect, test } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { plugWorld } from '../net/index.ts'
import { nativeMigrateServers } from './migrate.ts'
import { netTransportPersist } from './mode.ts'
import { nativeSpecs } from './specs.ts'
import { effectiveYggRelays, parseYggLine, yggTableEntries, yggTableStore, yggTableUnpinBaked } from './table.ts'
import { unusedRelays } from './unused.ts'

const key = (digit: string): string => digit.repeat(64)
const BUILT = `[200:1::1]:9099?key=${key('a')}\n[201:1::1]:443?key=${key('b')}&cert=192.0.2.7`
let end: () => void
beforeEach(() => {
  device.plug(memoryStore())
  const settings: Record<string, string> = { ZELNA_SERVER_KEY: key('a'), ZELNA_RELAY: 'wss://Main.example.org.:9099', ZELNA_YGG_RELAYS: BUILT }
  end = plugWorld({ config: (name) => settings[name] ?? '' })
})
afterEach(() => end())

test.each<[string, object | null]>([
  [` [200::1]:9099 ?KEY=${key('A')}&sni=R1.Example.org. `, { host: '200::1', port: 9099, key: key('a'), cert: 'r1.example.org', overlay: true }],
  [`[2001:db8::1]:443?key=${key('a')}`, { overlay: false, ipLit: true, sni: '' }],
  [`[0200::1]:443?key=${key('a')}`, { overlay: true }],
  [`192.0.2.1:443?key=${key('a')}`, { overlay: false, ipLit: true }],
  [`wss://a.example.org:443?key=${key('a')}`, null],
  [`a.example.org:0?key=${key('a')}`, null],
  [`a.example.org:65536?key=${key('a')}`, null],
  [`a.example.org:?key=${key('a')}`, null],
  [`[200::1?key=${key('a')}`, null],
  [`a_b:443?key=${key('a')}`, null],
  ['a.example.org:443?key=abc', null],
])('%s', (line, parsed) => {
  if (parsed) expect(parseYggLine(line)).toMatchObject(parsed)
  else expect(parseYggLine(line)).toBeNull()
})

test('an overlay relay is known by a certificate, or never dialled', () => {
  const line = (address: string, rest: string): string => `[${address}]:1?key=${rest}`
  const table = [
    line('200::1', key('a')), line('200::2', key('c')), line('200::3', `${key('c')}&cert=a_b.example.org`), line('200::4', `${key('c')}&cert=fe80::1`),
    line('200::1', `${key('c')}&cert=second.example.org`), `192.0.2.1:443?key=${key('d')}`,
  ].join(',')
  expect(yggTableEntries(table).map(({ id, cert, certSrc, err }) => [id, cert, certSrc, err])).toEqual([
    ['[200::1]:1', 'main.example.org', 'known', ''], ['[200::2]:1', '', '', 'nocert'], ['[200::3]:1', '', '', 'badcert'], ['[200::4]:1', '', '', 'badcert'],
    ['192.0.2.1:443', '', '', ''],
  ])
  device.set('zelna_ygg_relays', table)
  const urls = (native = true, overlayOn = true) => nativeSpecs({ native, overlayOn }).map(({ url }) => url)
  netTransportPersist('auto')
  expect([urls(), urls(false), urls(true, false)]).toEqual([['wss://192.0.2.1', 'native://[200::1]:1'], ['wss://192.0.2.1', 'ws://[200::1]:1'], ['wss://192.0.2.1']])
  netTransportPersist('clearnet')
  expect(urls()).toEqual(['wss://192.0.2.1'])
  netTransportPersist('ygg-only')
  expect(urls()).toEqual(['native://[200::1]:1'])
})

test('only a real edit keeps a device from the next table of the build', () => {
  for (const same of ['', `\n ${BUILT.replace('\n', ' ,\n\n ')}`]) {
    yggTableStore(same)
    expect([device.get('zelna_ygg_relays'), effectiveYggRelays()]).toEqual([null, BUILT])
  }
  yggTableStore(BUILT.split('\n').reverse().join('\n'))
  yggTableUnpinBaked()
  expect(device.get('zelna_ygg_relays')).not.toBeNull()
  device.set('zelna_ygg_relays', BUILT)
  yggTableUnpinBaked()
  expect(device.get('zelna_ygg_relays')).toBeNull()
})

test('an old server list gives the overlay its relays back, once, and a full disk loses none', () => {
  const kept = `wss://r1.example.org?key=${key('e')}`
  const list = [`ws://127.0.0.1:18130?key=${key('c')}`, `wss://[200::9]:443?key=${key('c')}&sni=r9.example.org`, kept, `ws://127.0.0.1:18131?key=${key('c')}`].join('\n')
  device.set('zelna_servers', list)
  const full = memoryStore()
  full.setItem('zelna_servers', list)
  device.plug({ ...full, length: 1, getItem: full.getItem, setItem() { throw new Error('full') } })
  nativeMigrateServers()
  expect(device.get('zelna_servers')).toBe(list)

  device.plug(memoryStore())
  device.set('zelna_servers', list)
  nativeMigrateServers()
  const after = () => [device.get('zelna_servers'), device.get('zelna_ygg_relays')]
  expect(after()).toEqual([`${kept}\nws://127.0.0.1:18131?key=${key('c')}`, `[200::9]:443?key=${key('c')}&cert=r9.example.org`])
  const before = after()
  nativeMigrateServers()
  expect(after()).toEqual(before)
})

test('whoever looks at the list sees which relays carry nothing, and why', () => {
  device.set('zelna_servers', `wss://r1.example.org?key=${key('e')}`)
  device.set('zelna_ygg_relays', `[200::1]:1?key=${key('a')}\n[200::2]:1?key=${key('c')}\n[200::3]:1?key=${key('c')}&cert=a_b\n192.0.2.1:443?key=${key('d')}`)
  const seen = (...pool: string[]) => unusedRelays(pool.map((url) => ({ url }))).map(({ id, why }) => [id, why])
  const refused = [['[200::2]:1', 'relay.nocert'], ['[200::3]:1', 'relay.badcert']]
  netTransportPersist('auto')
  expect(seen('ws://[200::1]:1', 'wss://r1.example.org')).toEqual(refused)
  expect(seen()).toEqual([['[200::1]:1', 'relay.unused'], ...refused])
  netTransportPersist('clearnet')
  expect(seen()).toEqual([['[200::1]:1', 'relay.unused_clear'], ...refused])
  netTransportPersist('ygg-only')
  expect(seen('native://[200::1]:1')).toEqual([
    ...refused, ['wss://r1.example.org', 'relay.unused_yggonly'], ['wss://192.0.2.1', 'relay.unused_yggonly'],
  ])
})

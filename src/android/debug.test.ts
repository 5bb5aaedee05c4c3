import { afterEach, expect, test, vi } from 'vitest'
import { replacePool } from '../net/relays.ts'
import type { RelayEntry } from '../net/types.ts'
import { open } from './debug.view.ts'

afterEach(() => {
  replacePool([])
  vi.unstubAllGlobals()
})

test('says which relays the phone’s own engine carries: all of them, or none', () => {
  const channel = { ready: () => true, ws: null }
  const relay = { idCh: channel, anonCh: channel, native: null, ygg: false }
  const overlay = { kind: 'ygg', host: '200::1', port: 443, sni: 'r2.example.org', path: '/' }
  replacePool([{ ...relay, url: 'wss://r1.example.org' }, { ...relay, url: 'native://r2', native: overlay, ygg: true }] as unknown as RelayEntry[])
  const carried = () => open.nativeRelays().map(({ native, kind }) => [native, kind])
  expect(carried()).toEqual([[false, ''], [false, '']])
  vi.stubGlobal('zelnaNative', { postMessage() {} })
  expect(carried()).toEqual([[true, 'wss'], [true, 'ygg']])
})

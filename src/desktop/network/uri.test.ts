import { expect, test } from 'vitest'
import { allowSpec } from './calls.ts'
import { noFields, proxyConfig, proxySpec, proxyUri, readProxyUri, type Fields } from './uri.ts'

const place = { host: ' [2001:db8::1] ', port: '1080' }
const vless: Partial<Fields> = { ...place, type: 'vless', uuid: 'ab-cd' }

test.each<[string, Partial<Fields>]>([
  ['socks5://[2001:db8::1]:1080', place],
  ['http://anna%20k:p%40ss%2F@[2001:db8::1]:1080', { ...place, type: 'http', user: 'anna k', pass: 'p@ss/' }],
  ['socks5://[2001:db8::1]:1080', { ...place, pass: 'whose?' }],
  ['vless://ab-cd@[2001:db8::1]:1080?security=none&type=ws', { ...vless, security: 'none', transport: 'ws', pbk: 'x' }],
  ['vless://ab-cd@[2001:db8::1]:1080?security=reality&sni=a.example&pbk=k%3D&sid=01&fp=chrome&type=ws&path=%2Fws', { ...vless, security: 'reality', sni: 'a.example', pbk: 'k=', sid: '01', transport: 'ws', path: '/ws' }],
  ['', { ...vless, uuid: '' }],
  ['', { ...vless, security: 'reality', pbk: 'k' }],
  ['', { port: '1080' }],
  ['', { ...place, port: '65536' }],
])('%s', (uri, fields) => {
  expect(proxyUri({ ...noFields, ...fields })).toBe(uri)
  // What was kept fills the form so that it gives the same again.
  if (uri) expect(proxyUri(readProxyUri(uri)!)).toBe(uri)
})

test('an id is never shown as a login, and nothing of a login is in what may be shown', () => {
  expect(readProxyUri('vless://ab-cd@h.example:443?security=x')).toMatchObject({ uuid: 'ab-cd', user: '', pass: '', security: 'tls' })
  expect([readProxyUri('https://h.example:443'), readProxyUri('socks5://h.example')]).toEqual([undefined, noFields])
  expect(proxySpec('socks5://anna:p%40ss@h.example:1080')).toBe('socks5://h.example:1080')
})

test('what the engine is told', () => {
  const typeOf = (uri: string) => (JSON.parse(proxyConfig(uri)) as { entries: { type: string }[] }).entries[0]?.type
  expect([' ', 'socks5://a:1', 'http://a:1', 'SOCKS5://a:1', 'https://a:1'].map(typeOf)).toEqual([undefined, 'socks5', 'http', 'vless', 'vless'])
  expect(['wss://R1.Example.org/path?key=1', 'wss://r1.example.org:443', 'ws://[200::1]'].map(allowSpec)).toEqual(['wss://r1.example.org:443', 'wss://r1.example.org:443', 'ws://[200::1]:80'])
})

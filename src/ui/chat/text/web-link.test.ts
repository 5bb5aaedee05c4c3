import { expect, test } from 'vitest'
import { webHostLocal, webV6Groups } from './hosts.ts'
import { idnLabelSafe, punyDecode, webHostShow } from './idn.ts'
import { webInfo, webLabel, webTrim } from './web-link.ts'

test.each([
  ['https://a.org/x.', 'https://a.org/x'],
  ['https://a.org/?q=1!?…\u200f', 'https://a.org/?q=1'],
  ['https://a.org/(one)', 'https://a.org/(one)'],
  ['https://a.org/(one))', 'https://a.org/(one)'],
  ['https://a.org/[a]{b}]}', 'https://a.org/[a]{b}'],
  ['https://a.org/\u{e0041}', 'https://a.org/'],
  ['https://a.org/🙂', 'https://a.org/🙂'],
])('the sentence around %s is no part of the link', (candidate, link) => expect(webTrim(candidate)).toBe(link))

test('thousands of closing brackets take no time', () => {
  expect(webTrim('https://a.org/' + ')'.repeat(2000))).toBe('https://a.org/')
})

test.each([
  ['localhost', true], ['printer', true], ['nas.local', true], ['home.arpa', true], ['a.home.arpa.', true], ['myhome.org', false],
  ['10.1.2.3', true], ['127.0.0.1', true], ['192.168.0.1', true], ['172.15.0.1', false], ['172.31.0.1', true], ['100.64.0.1', true],
  ['100.128.0.1', false], ['169.254.1.1', true], ['8.8.8.8', false], ['8.8.8.8.', false], ['8.8.8', true], ['08.8.8.8', true],
  ['8.8.8.256', true], ['0x7f000001', true], ['a.b.0x1', true],
  ['[::1]', true], ['[::]', true], ['[fe80::1]', true], ['[fc00::1]', true], ['[fec0::1]', true], ['[2001:db8::1]', false],
  ['[::ffff:192.168.0.1]', true], ['[::ffff:8.8.8.8]', false], ['[64:ff9b::a00:1]', true], ['[::1', true], ['[1::2::3]', true],
])('%s leads into one\'s own network: %s', (host, local) => expect(webHostLocal(host)).toBe(local))

test.each([
  ['::1', [0, 0, 0, 0, 0, 0, 0, 1]], ['1:2:3:4:5:6:7:8', [1, 2, 3, 4, 5, 6, 7, 8]], ['::ffff:1.2.3.4', [0, 0, 0, 0, 0, 0xffff, 0x102, 0x304]],
  ['1:2:3:4:5:6:7::', [1, 2, 3, 4, 5, 6, 7, 0]], ['1::2:3:4:5:6:7:8', null], ['1:2:3', null], ['::1.2.3.300', null], ['12345::', null],
])('reads the IPv6 address %s', (text, groups) => expect(webV6Groups(text)).toEqual(groups))

// Test strings of RFC 3492, section 7.1.
test.each([
  ['ihqwcrb4cv8a8dqg056pqjye', '他们为什么不说中文'],
  ['b1abfaaepdrnnbgefbadotcwatmq2g4l', 'почемужеонинеговорятпорусски'],
  ['Porqunopuedensimplementehablarenespaol-fmd56a', 'Porquénopuedensimplementehablarenespañol'],
  ['-> $1.00 <--', '-> $1.00 <-'],
  ['p1ai', 'рф'],
  ['a!', null], ['99999999', null], ['-', null], ['é-a', null],
])('decodes %s', (label, text) => expect(punyDecode(label)).toBe(text))

test.each([
  ['почта', true], ['сосо', false], ['рф', true], ['москва-24', true], ['apple', true], ['аpple', false], ['münchen', true],
  ['ɡoogle', false], ['ıstanbul', false], ['e\u0301', false], ['日本ー', true], ['한국', true], ['한漢', false], ['αβγ', false], ['αθήνα', true],
  ['a·b', false], ['', false],
])('the label %s may be shown in its own letters: %s', (label, safe) => expect(idnLabelSafe(label)).toBe(safe))

test('a host is shown in its own letters only as a whole', () => {
  expect(webHostShow('xn--80a1acny.xn--p1ai')).toBe('почта.рф')
  expect(webHostShow('xn--80a1acny.xn--80ak6aa92e.com')).toBe('xn--80a1acny.xn--80ak6aa92e.com')
  expect(webHostShow('xn--.com')).toBe('xn--.com')
})

test.each([
  ['HTTPS://User:pw@Example.ORG:443/a', { href: 'https://example.org/a', host: 'example.org', rest: true }],
  ['https://user:pw@evil.example/', { href: 'https://evil.example/', host: 'evil.example', rest: false }],
  ['http://example.org:8080/?', { href: 'http://example.org:8080/?', host: 'example.org:8080', rest: false }],
  ['https://example.org/a^b|c', { href: 'https://example.org/a%5Eb%7Cc', host: 'example.org', rest: true }],
  ['https://example.org/#x', { href: 'https://example.org/#x', host: 'example.org', rest: true }],
  ['https://почта.рф', { href: 'https://xn--80a1acny.xn--p1ai/', host: 'почта.рф', rest: false }],
  ['https://192.168.0.1/admin', null], ['https://2130706433/', null], ['https://shop.zelna/', null], ['https://shop.a', null],
  ['ftp://example.org/', null], ['https://', null], ['https://example.org/' + 'a'.repeat(2029), null],
])('the gate for %s', (raw, link) => expect(webInfo(raw)).toEqual(link))

test('of a link exactly as long as allowed every character survives', () => {
  const link = 'https://example.org/' + 'a'.repeat(2028)
  expect(webInfo(link)?.href).toBe(link)
})

test('a chip shows the end of a long host, where its owner stands', () => {
  const host = 'secure-login.bank.example.'.repeat(2) + 'evil.example'
  expect(webLabel({ href: '', host, rest: true })).toBe(`…${host.slice(-47)}/…`)
})

import { expect, test } from 'vitest'
import { useLanguage } from '../../base/text.ts'
import { flowText, traceDnsLine, traceDocument } from './trace.ts'

test('a trace to paste: every step of a connection, and no login', () => {
  useLanguage('en')
  const t = new Date(2033, 0, 2, 3, 4, 5).getTime()
  const flow = { c: 7, t, l: 'r1.example.org:443', ms: 31.6, stages: [{ at: 0, k: 'accept', m: 'r1' }, { at: 12.5, k: 'proxy', m: 'socks5://anna:tayna@h:1 ok' }] }
  const text = '#7 03:04:05  r1.example.org:443  31ms\n  +    0ms accept    r1\n  +   12ms proxy     socks5://***@h:1 ok'
  expect(flowText(flow)).toBe(text)
  expect(traceDocument({ flows: { items: [flow] }, metrics: { ygg: { enabled: true }, proxy: { ok: 1 } } }).split('\n').slice(1).join('\n')).toBe(
    `\n[metrics] counters only (engine rule: no hosts, no addresses)\nproxy    : {"ok":1}\nygg      : {"enabled":true}\n\n[flows] 1, newest first\n\n${text}`)
})

test('no lookup at all is told as healthy where each connection says why', () => {
  expect([
    traceDnsLine({}), traceDnsLine({ dns: { lookups: 0 } }), traceDnsLine({ dns: { skipped: { mesh: 3, literal: 2 } } }),
    traceDnsLine({ dns: { lookups: 5, doh_queries: 4, cache_hits: 1, cache_misses: 4 } }),
  ]).toEqual([
    '', 'Name lookups: 0', 'Name lookups: 0 · not needed: Yggdrasil 3 + numeric address 2 · all is well',
    'Name lookups: 5 · doh 4 · doq 0 · cache 1/5 · ladder 0 · lkg 0',
  ])
})

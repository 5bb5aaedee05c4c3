import { expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { dropLog, _netLog, netLogDocument, netLogPush, netLogRedact, netLogStamp } from './log.ts'

test.each([
  ['SOCKS5 socks5://anna:tayna@10.0.0.2:1080/x refused', 'SOCKS5 socks5://***@10.0.0.2:1080… refused'],
  ['socks5://anna:p@ss/w#rd@10.0.0.2:1080', 'socks5://***@10.0.0.2:1080'],
  ['vless://0b1c-uuid@host:443?security=tls&pbk=x', 'vless://***@host:443…'],
  ['ws://127.0.0.1:18099?tok=0badcafe&key=ab', 'ws://127.0.0.1:18099?tok=***&key=ab'],
  ['rejected: https://a.example.org:8443/path', 'rejected: https://a.example.org:8443…'],
  ['wss://r1.example.org?key=ab up', 'wss://r1.example.org?key=ab up'],
  [undefined, ''],
])('%s', (text, shown) => {
  expect(netLogRedact(text)).toBe(shown)
})

test('the log keeps what came last, and nothing while nobody looks for a fault', () => {
  device.plug(memoryStore())
  vi.stubGlobal('zelnaShell', { platform: 'android' })
  netLogPush('mode', 'auto')
  expect(_netLog).toEqual([])
  device.set('zelna_debug', '1')
  for (let at = 0; at < 600; at++) netLogPush('mode', 'x'.repeat(300))
  expect([_netLog.length, _netLog.at(-1)!.i - _netLog[0]!.i, _netLog[0]!.m.length]).toEqual([512, 511, 240])
  dropLog()
  netLogPush('err', 'socks5://a:b@c:1')
  expect(_netLog[0]!.i).toBeGreaterThan(600)
  const at = new Date(2033, 0, 2, 3, 4, 5, 6).getTime()
  expect(netLogStamp(at)).toBe('2033-01-02 03:04:05.006')
  expect(netLogDocument([{ ts: at, k: 'err', m: 'socks5://a:b@c:1' }, 'a line']).split('\n').slice(1)).toEqual(['2033-01-02 03:04:05.006 [err] socks5://***@c:1', 'a line'])
  dropLog()
})

import { beforeAll, expect, test } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { coreInit } from '../../core/index.ts'
import { keys } from '../../vault/index.ts'
import { forgetProxy, keepProxy, keptProxy, sealProxyAnew } from './stored.ts'

const PROXY = 'socks5://anna:tayna@proxy.example.org:1080'
const fresh = () => crypto.getRandomValues(new Uint8Array(32))

beforeAll(() => coreInit())

test('the proxy lies sealed, and a new password does not lose it', () => {
  device.plug(memoryStore())
  keys.deviceSecret = fresh()
  expect(keepProxy(PROXY)).toBe(true)
  expect(device.keys().map((key) => device.get(key)).join()).not.toContain('tayna')

  keys.deviceSecret = fresh()
  expect(keptProxy()).toBeNull()
  sealProxyAnew()
  expect(keptProxy()).toBe(PROXY)

  forgetProxy()
  keys.deviceSecret = fresh()
  sealProxyAnew()
  expect(keptProxy()).toBe('')
})

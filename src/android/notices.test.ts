import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device } from '../base/device.ts'
import { fireOSNotify, fireWalletNotice, plugNotices } from '../platform/index.ts'
import { apkNotifyFlush, phoneNotices } from './notices.ts'

const called: string[] = []
const phone = (...offered: string[]): void => void vi.stubGlobal('zelnaShell', {
  platform: 'android', methods: offered.map((name) => `ZelnaNotices.${name}`),
  call: async (name: string) => {
    called.push(name.slice('ZelnaNotices.'.length))
    return { on: true }
  },
})
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('document', { addEventListener() {} })
  device.set('zelna_notify', '1')
  called.length = 0
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  plugNotices(undefined)
})

test('what comes together rings once, half a minute later at the earliest, and before a lock at the latest', async () => {
  phone('show')
  const notices = phoneNotices(() => {})
  plugNotices(notices)
  for (let i = 0; i < 3; i++) notices.show('Zelna', 'New')
  await vi.advanceTimersByTimeAsync(29_000)
  expect(called).toEqual(['allowed'])
  await vi.advanceTimersByTimeAsync(31_000)
  expect(called).toEqual(['allowed', 'show'])
  notices.show('Zelna', 'New')
  apkNotifyFlush()
  apkNotifyFlush()
  expect(called).toEqual(['allowed', 'show', 'show'])
})

test('a notice that the phone itself keeps is shown by nobody else', async () => {
  phone('show', 'showAt')
  const notices = phoneNotices(() => {})
  plugNotices(notices)
  notices.show('Zelna', 'New')
  apkNotifyFlush()
  await vi.advanceTimersByTimeAsync(61_000)
  expect(called).toEqual(['allowed', 'showAt'])
})

test('what the wallet tells has a place of its own, and where a phone has none it rings for nothing', async () => {
  for (const [offered, told] of [[['show', 'showAt', 'notifyWalletAt'], ['notifyWalletAt', 'showAt']], [['show', 'showAt'], ['showAt']]] as const) {
    phone(...offered)
    plugNotices(phoneNotices(() => {}))
    await vi.advanceTimersByTimeAsync(0)
    called.length = 0
    fireWalletNotice('A voucher was credited')
    fireOSNotify(() => {})
    expect(called).toEqual(told)
    await vi.advanceTimersByTimeAsync(61_000)
  }
})

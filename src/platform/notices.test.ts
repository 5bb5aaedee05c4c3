/*
 * Drives the notices through a fake `Notification`, a fake worker registration and a fake clock,
 * then reads what was shown, closed or opened. Each test calls `notices()` for a fresh copy of the
 * module, since the time of the last notice, the newest notice and the badge number live in module
 * variables. Globals have to be stubbed before the code under test reads them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

const HOUR = 3_600_000
const shown: { title: string; options: NotificationOptions; onclick?: () => void; close(): void }[] = []
/**
 * Records itself in `shown` on construction, so a test can press `onclick` or count the calls of
 * `close` later.
 */
class Notice {
  static permission = 'granted'
  onclick?: () => void
  close = vi.fn()
  constructor(readonly title: string, readonly options: NotificationOptions) {
    shown.push(this)
  }
}
const badge = { setAppBadge: vi.fn(async () => {}), clearAppBadge: vi.fn(async () => {}) }

beforeEach(() => {
  vi.useFakeTimers({ now: 100 * HOUR })
  // Without this the next import would return the same module, with the burst time and badge of
  // the test before.
  vi.resetModules()
  shown.length = 0
  vi.stubGlobal('Notification', Notice)
  vi.stubGlobal('navigator', { userAgent: 'Desktop', language: 'ru-RU', ...badge })
  vi.stubGlobal('focus', () => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.clearAllMocks()
})
/** As on a page just loaded. */
async function notices() {
  // Imported after the reset, so this is the same `device` instance that `notices.ts` gets; one
  // imported at the top of the file would be another.
  const { device, memoryStore } = await import('../base/device.ts')
  device.plug(memoryStore())
  device.set('zelna_notify', '1')
  return import('./notices.ts')
}

test('a burst raises one notice, which names nobody and opens its own chat', async () => {
  const { fireOSNotify } = await notices()
  const opened: string[] = []
  // Message a comes at 0 ms and is shown, b at 3000 ms falls within the 4000 ms burst, and c at
  // 4500 ms is shown. The burst counts from the last notice shown, not from the last message.
  for (const [chat, waitMs] of [['a', 3000], ['b', 1500], ['c', 0]] as const) {
    fireOSNotify(() => opened.push(chat))
    vi.advanceTimersByTime(waitMs)
  }
  expect(shown.map(({ title, options }) => [title, options.tag, Object.keys(options)])).toEqual([
    ['Zelna', 'zelna', ['body', 'tag']], ['Zelna', 'zelna', ['body', 'tag']],
  ])
  shown.forEach((notice) => notice.onclick!())
  expect(opened).toEqual(['a', 'c'])
})

test('behind a disguise a notice bears its name, and no word of messages', async () => {
  const { fireOSNotify } = await notices()
  const { device } = await import('../base/device.ts')
  device.set('disp', JSON.stringify({ v: 1, app: 'bp', h: 'a', s: 'b' }))
  fireOSNotify(() => {})
  expect(shown.map(({ title, options }) => [title, options.body])).toEqual([['Дневник давления', '']])
})

test('a phone rings through the worker that is there, also on a page that could not compare it without a network', async () => {
  const showNotification = vi.fn(async () => {})
  // The user agent alone sends the notice to the worker. `getRegistration` is asked rather than
  // `ready`, which would wait for as long as no worker is active.
  vi.stubGlobal('navigator', { userAgent: 'Android', language: 'ru-RU', serviceWorker: { getRegistration: async () => ({ showNotification }) } })
  const { fireOSNotify } = await notices()
  fireOSNotify(() => {})
  // Moves no time, but lets the promise chain behind `getRegistration` finish.
  await vi.advanceTimersByTimeAsync(0)
  expect(showNotification).toHaveBeenCalledExactlyOnceWith('Zelna', { body: expect.any(String), tag: 'zelna' })
})

test('a notice goes once somebody looks, however it came: the next message would replace it without a sound', async () => {
  const left = { close: vi.fn() }
  const getNotifications = vi.fn(async () => [left])
  vi.stubGlobal('navigator', { userAgent: 'Desktop', language: 'ru-RU', serviceWorker: { getRegistration: async () => ({ getNotifications }) } })
  const { fireOSNotify, fireWalletNotice, noticesSeen } = await notices()
  fireOSNotify(() => {})
  fireWalletNotice('Paid')
  noticesSeen()
  await vi.advanceTimersByTimeAsync(0)
  // The page closes its own message notice and leaves the one of money; the worker is asked for
  // the message tag only.
  expect(shown.map(({ close }) => vi.mocked(close).mock.calls.length)).toEqual([1, 0])
  expect([left.close.mock.calls.length, getNotifications.mock.calls]).toEqual([1, [[{ tag: 'zelna' }]]])
})

test('a notice of money silences no message, and takes its place nowhere', async () => {
  const { fireOSNotify, fireWalletNotice } = await notices()
  fireWalletNotice('x'.repeat(200))
  fireOSNotify(() => {})
  // Money does not touch the burst time, so the message right after it is still shown. The 200
  // characters are cut to 120.
  expect(shown.map(({ options }) => [options.tag, options.body!.length > 100])).toEqual([['zelna-wallet', true], ['zelna', false]])
  expect(shown[0]!.options.body).toHaveLength(120)
})

test('a clock that is set back silences no later message', async () => {
  const { fireOSNotify } = await notices()
  fireOSNotify(() => {})
  // Plain subtraction would give minus ten hours, which is less than 4000 ms, and the second
  // message would be taken for part of a burst.
  vi.setSystemTime(90 * HOUR)
  fireOSNotify(() => {})
  expect(shown).toHaveLength(2)
})

test('the icon loses the number of an earlier visit once everything is read', async () => {
  const { updateAppBadge } = await notices()
  // The first 0 clears, as the number is unknown until then; the second is skipped. The first 3
  // sets, its repeat is skipped, and the last 0 clears again: one set, two clears.
  for (const unread of [0, 0, 3, 3, 0]) updateAppBadge(unread)
  expect([badge.setAppBadge.mock.calls, badge.clearAppBadge.mock.calls.length]).toEqual([[[3]], 2])
})

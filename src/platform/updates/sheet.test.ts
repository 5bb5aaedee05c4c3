/*
 * Follows the update strip through a call and an account export: it goes when either begins and
 * returns when that ends. The signals and the lock are real, while calls, the release check and
 * the banner are replaced, with `site.strips` as the strips on the page.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { signal } from '../../base/signal.ts'
import { lockBusy } from '../../lock/index.ts'
import { watchReleases } from './sheet.view.ts'

const call = vi.hoisted(() => ({ up: false }))
const site = vi.hoisted(() => ({ strips: [] as object[] }))
const callChanged = vi.hoisted(() => ({ emit: (): void => {} }))
vi.mock('../../calls/index.ts', async () => {
  const changed = (await import('../../base/signal.ts')).signal()
  callChanged.emit = changed.emit
  return { callUp: () => call.up, callChanged: changed }
})
vi.mock('./update.ts', () => ({ newerRelease: async () => true, fetchNewest: vi.fn() }))
vi.mock('./banner.view.ts', () => ({
  verifyReleaseManifestPage: vi.fn(),
  releaseBanner(kind: string) {
    const strip = { dataset: { kind }, remove: () => site.strips.splice(0) }
    site.strips.push(strip)
  },
}))
afterEach(() => void vi.unstubAllGlobals())

test('a new release is offered to nobody who talks or copies their account, since the press would cut that off, and to everybody afterwards', async () => {
  const network = signal()
  // Keeps the `online` listener, so `network.emit()` acts as a connection coming back.
  vi.stubGlobal('addEventListener', (_online: string, back: () => void) => network.on(back))
  vi.stubGlobal('document', {
    addEventListener() {}, querySelector: () => ({ textContent: 'these files' }),
    getElementById: (id: string) => (id === 'relWarn' ? site.strips[0] ?? null : null),
  })
  const strips = async () => {
    // A timer runs after the pending promises, so `offerUpdate` has got past its awaits before the
    // strips are counted.
    await new Promise((done) => { setTimeout(done) })
    return site.strips.length
  }
  const talk = (up: boolean) => {
    call.up = up
    callChanged.emit()
  }
  watchReleases()
  network.emit()
  expect(await strips()).toBe(1)
  talk(true)
  expect(await strips()).toBe(0)
  // A network that blinks in the middle of a call.
  network.emit()
  // The offer finds a call up, shows nothing and stays waiting, so the end of the call brings it
  // back.
  expect(await strips()).toBe(0)
  talk(false)
  expect(await strips()).toBe(1)
  lockBusy('export', true)
  expect(await strips()).toBe(0)
  lockBusy('export', false)
  expect(await strips()).toBe(1)
})

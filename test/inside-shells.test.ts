// @module-tag long
/** The network engines of a phone and a desktop, as a script asks them and as the settings show them. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { androidShell } from '../shells/android/index.ts'
import { desktopShell } from '../shells/desktop/index.ts'
import { ask, online, wired } from './steps.ts'
import { openWorld, PHONE, type World } from './world.ts'

let world: World
const home = mkdtempSync(join(tmpdir(), 'zelna-inside-'))
beforeAll(async () => { world = await openWorld() })
afterAll(async () => {
  await world?.end()
  rmSync(home, { recursive: true, force: true })
})

interface Shown {
  url: string
  native: boolean
  idR: boolean
  anR: boolean
}

test('a phone reaches its relays through its own engine alone, and says so', async () => {
  const { page } = await world.person('phone', { size: PHONE, language: 'en', stored: { zelna_debug: '1' }, shell: () => androidShell(join(home, 'phone')) })
  await wired(page)
  await online(page, '3/3')
  expect(await ask(page, 'nativeOn')).toBe(true)
  const relays = await ask<Shown[]>(page, 'nativeRelays')
  expect(relays.filter(({ idR, anR }) => idR && anR)).toHaveLength(3)
  const link = await ask<{ bound: boolean; ready: boolean; socks: number; sent: number; recv: number }>(page, 'nativeLink')
  expect(link).toMatchObject({ bound: true, ready: true, socks: 6 })
  expect(Math.min(link.sent, link.recv)).toBeGreaterThan(12)
  expect(await ask(page, 'znsStatus')).toMatchObject({ ok: true })
  expect((await ask<{ k: string }[]>(page, 'netLog')).map(({ k }) => k)).toContain('opened')
  expect(await ask(page, 'devState')).toMatchObject({ shell: true, on: true, st: { wrap: 'ks' } })

  // The same switch as in the settings, which show what it did.
  expect(await ask(page, 'setNetTransport', 'clearnet')).toMatchObject({ mode: 'clearnet', engine: { ok: true, req: 'clearnet' } })
  expect([await ask(page, 'netTransport'), await page.evaluate(() => localStorage.getItem('zelna_net_transport'))]).toEqual(['clearnet', 'clearnet'])
  await online(page, '3/3')
  await ask(page, 'openZnsNet')
  await page.locator('#znsNet').waitFor()
})

test('a desktop tells its engine which network is chosen', async () => {
  const { page } = await world.person('desk', { language: 'en', shell: () => desktopShell(join(home, 'desk')) })
  await wired(page)
  await online(page, '3/3')
  expect(await ask(page, 'nativeOn')).toBe(false)
  expect(await ask(page, 'netEngine')).toMatchObject({ ok: true, req: 'auto', wire: 'ygg' })
  expect(await ask(page, 'setNetTransport', 'ygg-only')).toMatchObject({ mode: 'ygg-only', engine: { ok: true } })
  await page.locator('#netLine:not(:has-text("3/3"))').waitFor({ state: 'attached' })
  expect(await ask(page, 'linkUp')).toMatchObject({ anon: false, id: false })
  await ask(page, 'setNetTransport', 'auto')
  await online(page, '3/3')
})

test('a browser has no engine, and no member fails for that', async () => {
  const { page } = await world.person('browser')
  await wired(page)
  expect([
    await ask(page, 'nativeOn'), await ask(page, 'znsCfg'), await ask(page, 'znsReq', 11), await ask(page, 'netEngine'), await ask(page, 'nativeSpecs'),
    await ask(page, 'setNetTransport', 'ygg-only'), await ask(page, 'nativeSock', { host: 'a', port: 1 }),
  ]).toEqual([false, null, { ok: false, error: 'native unavailable' }, null, [], { mode: 'clearnet', engine: null }, null])
})

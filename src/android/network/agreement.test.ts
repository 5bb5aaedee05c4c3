import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { bridgeTo } from '../../../shells/android/bridged.fixture.ts'
import { androidShell, type AndroidShell } from '../../../shells/android/index.ts'
import { Proxy } from '../../../shells/network/proxy.ts'

const LOGIN = { user: 'anna', password: 'tayna' }
const stored = new Map<string, string>()
let home: string
let phone: AndroidShell
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'zelna-agreed-'))
  phone = androidShell(home)
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null, setItem: (key: string, value: string) => stored.set(key, value), removeItem: (key: string) => stored.delete(key),
  })
})
afterEach(() => {
  phone.engine.stop()
  vi.unstubAllGlobals()
  rmSync(home, { recursive: true, force: true })
})

/** A page that has just been loaded. */
async function page() {
  vi.resetModules()
  bridgeTo(phone.engine)
  const { followEngine } = await import('./agreement.ts')
  const { link } = await import('../engine/link.ts')
  const told = new Promise<void>((resolve) => followEngine(resolve))
  link.bind()
  await told
  return import('./config.ts')
}
const mode = () => stored.get('zelna_net_transport')

test.each([[true, 'auto'], [false, 'clearnet']])('a page without a choice of its own takes the one of the engine: overlay %s', async (yggEnabled, chosen) => {
  phone.engine.policy.set({ yggEnabled })
  await page()
  expect(mode()).toBe(chosen)
})

test('an engine that outlived another page follows the new one, and is left alone where it agrees', async () => {
  phone.engine.policy.set({ yggOnly: true })
  stored.set('zelna_net_transport', 'auto')
  await page()
  await vi.waitFor(() => expect(phone.engine.policy.config).toMatchObject({ yggEnabled: true, yggOnly: false }))
  const set = vi.spyOn(phone.engine.policy, 'set')
  const { nativeStatus } = await page()
  await nativeStatus()
  expect(set).not.toHaveBeenCalled()
})

test('to try another proxy leaves the one that works, and its password, as they are', async () => {
  const [first, second] = [await Proxy.start({ login: LOGIN }), await Proxy.start({ login: { user: 'bela', password: 'drugoy' } })]
  const record = (proxy: Proxy, user: string) => ({ type: 'socks5', host: '127.0.0.1', port: proxy.port, auth: true, user })
  const { nativeGetCfg, nativeProbe, nativeSetCfg, nativeSetSecret } = await page()
  const works = async (): Promise<boolean> => {
    const socket = await phone.engine.dial({ kind: 'ws', host: '127.0.0.1', port: second.port, sni: '', path: '/' }).catch(() => undefined)
    socket?.close()
    return !!socket
  }
  await nativeSetSecret(LOGIN.password)
  expect(await nativeSetCfg({ mode: 'strict', proxy: record(first, 'anna') })).toEqual({ ok: false, error: 'unverified' })
  expect(await nativeProbe({ host: '127.0.0.1', port: second.port, proxy: record(first, 'anna') })).toMatchObject({ data: { ok: true } })
  expect((await nativeSetCfg({ mode: 'strict', proxy: record(first, 'anna') })).ok).toBe(true)
  expect(await works()).toBe(true)

  await nativeSetSecret('wrong')
  expect(await nativeProbe({ host: '127.0.0.1', port: first.port, proxy: record(second, 'bela') })).toMatchObject({ data: { ok: false, errClass: 3 } })
  expect(await nativeSetCfg({ mode: 'strict', proxy: record(second, 'bela') })).toEqual({ ok: false, error: 'unverified' })
  expect(await works()).toBe(true)

  // Neither the view nor the phone's disk holds it in the open, and the next start of the app has it all the same.
  const { data } = await nativeGetCfg() as { data: object }
  expect(JSON.stringify(data) + readFileSync(join(home, 'network'), 'utf8')).not.toMatch(/tayna|anna/)
  phone.engine.stop()
  phone = androidShell(home)
  expect(await works()).toBe(true)
  await first.stop()
  expect(await works()).toBe(false)
  await second.stop()
})

import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { Envelopes } from '../../shells/android/envelopes.ts'
import { keys, noteBinding } from '../vault/index.ts'

/** The phone's sealed store in a file, and a page that starts anew. */
const file = join(mkdtempSync(join(tmpdir(), 'zelna-store-')), 'store')
let store: Envelopes
const ask = (operation: string, kek = ''): unknown => store.methods[`ZelnaYgg.${operation}`]!({ kek } as never)
async function start(): Promise<typeof import('./password-wrap.ts')> {
  store = new Envelopes(file)
  vi.stubGlobal('zelnaShell', { platform: 'android', methods: Object.keys(store.methods), call: async (name: string, args: object) => store.methods[name]!(args as never) })
  vi.resetModules()
  const { keys: fresh } = await import('../vault/index.ts')
  Object.assign(fresh, keys)
  return import('./password-wrap.ts')
}
const live = (byte: number, salt: string | null): Uint8Array => {
  const key = noteBinding(new Uint8Array(32).fill(byte), null)
  Object.assign(keys, { vaultKey: key, vaultSaltHex: salt })
  return key
}
beforeEach(() => vi.unstubAllGlobals())

test('the store of the shell opens with the newest password alone, and with none once the account has none', async () => {
  live(1, 'aa')
  let page = await start()
  page.nativePwWrapSync()
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain('sealed'))
  const first = await page.derivePwKek(new Uint8Array(32).fill(1))
  expect(first).toHaveLength(44)

  live(2, null)
  page = await start()
  // A binding was cut off in between: the store still hangs on the key from before.
  expect(ask('storeReady')).toBe(false)
  page.noteUnbound(new Uint8Array(32).fill(1))
  keys.vaultSaltHex = 'bb'
  Object.assign((await import('../vault/index.ts')).keys, keys)
  page.feedNativeKek()
  await page.lockNative()
  await vi.waitFor(() => expect(ask('storeReady')).toBe(false))
  expect(ask('unlockNative', first)).toBe(false)
  expect(ask('unlockNative', await page.derivePwKek(new Uint8Array(32).fill(2)))).toBe(true)

  page = await start()
  page.feedNativeKek()
  Object.assign((await import('../vault/index.ts')).keys, { vaultSaltHex: null })
  page.nativePwWrapSync()
  await vi.waitFor(() => expect(readFileSync(file, 'utf8')).toContain('open'))
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../../base/device.ts'
import { useLanguage } from '../../base/text.ts'
import { setMaskCfg } from '../../lock/disguise/record.ts'
import { startWorker } from './start.ts'

vi.mock('../../base/verified.ts', async (real) => ({ ...(await real<object>()), sriEnforced: () => true }))

/** What the worker says when it rings while the client is closed. */
let notice: Response | undefined
beforeEach(() => {
  device.plug(memoryStore())
  useLanguage('ru')
  notice = undefined
  const shell = { match: async () => undefined, keys: async () => [], put: async (path: string, file: Response) => void (path === '/zelna-notice' && (notice = file)) }
  vi.stubGlobal('caches', { has: async () => true, open: async () => shell })
  const registration = { pushManager: { getSubscription: async () => ({}) } }
  vi.stubGlobal('navigator', {
    language: 'ru-RU',
    serviceWorker: { addEventListener() {}, getRegistration: async () => registration, getRegistrations: async () => [registration], ready: Promise.resolve(registration) },
  })
  vi.stubGlobal('fetch', async () => { throw new TypeError('no network') })
})
afterEach(() => void vi.unstubAllGlobals())
const said = async () => [decodeURIComponent(notice?.headers.get('name') ?? ''), await notice?.clone().text()]

test('whoever puts on a disguise without a network is not given away by the next notice', async () => {
  await startWorker()
  await vi.waitFor(async () => expect(await said()).toEqual(['Zelna', 'Новое сообщение']))
  await setMaskCfg('bp', '1234')
  await vi.waitFor(async () => expect(await said()).toEqual(['Дневник давления', '']))
})

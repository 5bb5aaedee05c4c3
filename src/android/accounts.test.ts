import { expect, test, vi } from 'vitest'
import { plugScreens, type Screens } from '../base/screens.ts'
import { may } from '../vault/index.ts'
import { ksUnquarantine } from './accounts.ts'

const phone = vi.hoisted(() => ({ call: (): Promise<object> => Promise.reject(new Error('busy')) }))
vi.mock('./key-store.ts', async (real) => ({ ...(await real<object>()), ksCall: () => phone.call() }))
vi.mock('../vault/role.ts', async (real) => ({ ...(await real<object>()), amSecondary: () => false }))

test('no mail is fetched while another account takes the place of this one, and it comes again when that fails', async () => {
  plugScreens({ uiConfirm: async () => true, uiAlert: async () => {} } as unknown as Screens)
  const fetches: boolean[] = []
  phone.call = async () => {
    fetches.push(may('fetch'))
    throw new Error('busy')
  }
  await ksUnquarantine({ ts: 1, id: '', kcv: '', dev: 0, side: {}, gen: '' })
  expect([...fetches, may('fetch')]).toEqual([false, true])
})

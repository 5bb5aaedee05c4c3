import { expect, test, vi } from 'vitest'
import { tellNames } from '../names/now.ts'
import type { NamesState } from '../names/types.ts'
import { state } from '../state/state.ts'
import { maybeWallet, walletBegan } from './index.ts'

vi.mock('../vault/index.ts', async (real) => ({ ...(await real<object>()), may: () => true }))
vi.mock('./room.ts', () => ({ beginWallet: async () => ({ open: async () => {}, state: () => ({ isOpen: true }) }) }))

test('a wallet with a transfer that waits asks no relay right at the start: first comes what every device asks', async () => {
  const began = vi.fn()
  walletBegan.on(began)
  state.nsVault.nsWallet2 = { i: [{}] }
  const sync: NamesState['sync'] = { stage: 'done', relays: { up: 3, of: 7 }, height: 48_213 }
  for (const heard of [{}, { agree: { count: 1, of: 1 } }]) {
    expect(began).not.toBeCalled()
    tellNames({ network: 'ready', names: [], sync: { ...sync, ...heard } })
    maybeWallet()
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  expect(began).toBeCalled()
})

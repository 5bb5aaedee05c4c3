/** What leads to money. The wallet comes with its first press, and the thread that proves payments only with the first payment. */
import { rareRoom } from '../base/late.ts'
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { namesRows, type NamesRow } from '../names/index.view.ts'
import type { WalletRoom } from './room.ts'

const screens = rareRoom(() => import('./screens/room.view.ts'))
const money = rareRoom(() => import('./room.ts'))
let wallet: Promise<WalletRoom> | undefined

const open = (pane: 'home' | 'relays'): Promise<void> => screens.enter(async ({ openWallet }) => {
  wallet ??= money.load().then(({ beginWallet }) => beginWallet())
  try {
    openWallet(await wallet, pane)
  } catch {
    wallet = undefined
    toast(t('common.notLoaded'))
  }
})

/** Below those of names: without names there is nothing to pay for. */
export const walletRows = (): readonly NamesRow[] => (namesRows().length ? [
  { id: 'menuRelays', icon: 'relay', hue: 185, label: t('ns.w2.relays'), value: '', open: () => void open('relays') },
  { id: 'menuWallet', icon: 'wallet', hue: 150, label: t('ns.wallet.title'), value: '', open: () => void open('home') },
] : [])

/** What leads to money. The wallet comes with its first press, or when something of it waits; the thread that proves only with a payment. */
import { rareRoom } from '../base/late.ts'
import { toast, uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { el } from '../kit/index.view.ts'
import { namesMoved, namesRecord } from '../names/index.ts'
import { namesRows, type NamesRow } from '../names/index.view.ts'
import { may, mayChange } from '../vault/index.ts'
import type { WalletRecord } from './record.ts'
import type { WalletRoom } from './room.ts'

const screens = rareRoom(() => import('./screens/room.view.ts'))
const money = rareRoom(() => import('./room.ts'))
let wallet: Promise<WalletRoom> | undefined

/** Fails where there is no network of names. The next press tries again. */
export const walletRoom = (): Promise<WalletRoom> => (wallet ??= money.load().then(({ beginWallet }) => beginWallet()).catch((error: unknown) => {
  wallet = undefined
  throw error
}))

const open = (pane: 'home' | 'relays'): Promise<void> => screens.enter(async ({ openWallet }) => {
  const room = await walletRoom().catch(() => undefined)
  if (room) openWallet(room, pane)
  else toast(t('common.notLoaded'))
})

/** Below those of names: without names there is nothing to pay for. */
export const walletRows = (): readonly NamesRow[] => (namesRows().length ? [
  { id: 'menuRelays', icon: 'relay', hue: 185, label: t('ns.w2.relays'), value: '', open: () => void open('relays') },
  { id: 'menuWallet', icon: 'wallet', hue: 150, label: t('ns.wallet.title'), value: '', open: () => void open('home') },
] : [])

/** A transfer or a voucher from before goes on by itself; and who has a wallet may turn its history off. */
export function awaitWallet(): void {
  const toggle = el<HTMLInputElement>('w2HistToggle')!
  const look = (): void => {
    const kept = namesRecord().nsWallet2 as Partial<WalletRecord> | undefined
    el('w2HistRow')!.hidden = !kept
    toggle.checked = namesRecord().nsW2Hist !== false
    if (!wallet && (kept?.i?.length || kept?.p?.length) && namesRows().length && may('publish')) void walletRoom().then((room) => room.open()).catch(() => {})
  }
  namesMoved.on(look)
  toggle.addEventListener('change', async () => {
    const on = toggle.checked
    const isSure = mayChange() && (on || await uiConfirm(t('set.w2hist_confirm'), { danger: true }))
    const room = isSure ? await walletRoom().catch(() => undefined) : undefined
    // What it holds can be erased only once it is open.
    if (room && 'ok' in (await room.open())) await room.setHistory(on)
    look()
  })
}

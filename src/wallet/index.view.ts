/** What leads to money. The wallet comes with its first press, or when something of it waits; the thread that proves only with a payment. */
import { rareRoom } from '../base/late.ts'
import { toast, uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { el } from '../kit/index.view.ts'
import { hasMoney, namesMoved, namesRecord, namesState } from '../names/index.ts'
import { namesRows, type NamesRow } from '../names/index.view.ts'
import { mayChange } from '../vault/index.ts'
import { walletBegan, walletRoom } from './index.ts'

let leadTo: (pane: 'net' | 'sec') => void = () => {}
/** Into the settings, which stand further down. */
export function plugSettings(real: typeof leadTo): void {
  leadTo = real
}

const screens = rareRoom(() => import('./screens/room.view.ts'))

const open = (pane: 'home' | 'relays'): Promise<void> => screens.enter(async ({ openWallet }) => {
  const room = await walletRoom().catch(() => undefined)
  if (room) openWallet(room, pane, leadTo)
  else toast(t('common.notLoaded'))
})

/** Below those of names: without names there is nothing to pay for, and without money nothing to pay with. */
export const walletRows = (): readonly NamesRow[] => (hasMoney && !namesState().noMoney && namesRows().length ? [
  { id: 'menuRelays', icon: 'relay', hue: 185, label: t('ns.w2.relays'), value: '', open: () => void open('relays') },
  { id: 'menuWallet', icon: 'wallet', hue: 150, label: t('ns.wallet.title'), value: '', open: () => void open('home') },
] : [])

/** How things ended is told wherever its person looks; and who has a wallet may turn its history off. */
export function awaitWallet(): void {
  const toggle = el<HTMLInputElement>('w2HistToggle')!
  const look = (): void => {
    el('w2HistRow')!.hidden = !namesRecord().nsWallet2
    toggle.checked = namesRecord().nsW2Hist !== false
  }
  walletBegan.on((room) => void screens.load().then(({ follow }) => follow(room)).catch(() => {}))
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

/** Phones put apps to sleep that nobody looks at, and with them the watch over the mailboxes. Their owner can except this one. */
import { shellOffers } from '../base/shell.ts'
import { el, iconNode, make, showText } from '../kit/index.view.ts'
import { ksCall } from './key-store.ts'

/** The system answers its own dialog, and tells nobody. */
const ANSWERED_MS = 4000

export function offerBackground(): void {
  const notices = el('notifyToggle')?.closest('.row')
  if (!notices || !shellOffers('ZelnaVault.watchSet') || !shellOffers('ZelnaVault.batteryState')) return
  const row = make('button', 'row')
  row.id = 'bgRunRow'
  row.type = 'button'
  const name = make('span')
  const why = make('span')
  const words = make('span', 'words')
  words.append(name, why)
  const way = iconNode('chevron')
  row.append(words, way)
  const look = async (): Promise<void> => {
    const exempt = (await ksCall('batteryState').catch(() => undefined))?.['exempt'] === true
    showText(name, exempt ? 'set.bgrun_ok' : 'set.bgrun')
    // Nothing is left to warn of, nor to press.
    why.hidden = row.disabled = exempt
    way.toggleAttribute('hidden', exempt)
  }
  row.addEventListener('click', () => {
    void ksCall('batteryOpt').catch(() => {})
    setTimeout(look, ANSWERED_MS)
  })
  document.addEventListener('visibilitychange', () => void look())
  showText(why, 'set.bgrun_hint')
  void look()
  notices.after(row)
}

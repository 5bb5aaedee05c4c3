/** Somebody followed a friend's link: who invites them, why it takes an account, and whether to add the friend. */
import { uiAlert } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, copyText, el, hasTouch, onIos, openModal, showText } from '../kit/index.view.ts'
import { state } from '../state/state.ts'
import { colorOfKey, openNameRef } from '../store/index.ts'
import { addContact, readCard, type Card } from './add.ts'
import { openUnifiedAdd } from './add.view.ts'
import { openKnown, parkWebAdd, takeWebAdd, webAddParked, webAddPending } from './visitor.ts'

const FOCUS_MS = 120

/** Before anything else on the page: the address leaves the address bar, whatever it holds. True: a link waits. */
export function captureWebAdd(): boolean {
  if (parkWebAdd(location.pathname, location.hash.slice(1))) history.replaceState(null, '', '/')
  return webAddParked()
}

/** On a first start: the visitor learns who invites them before an account is made. Settles when they go on. */
export async function webAddLanding(): Promise<void> {
  const card = readCard(webAddPending())
  if (!card) return
  paint('landing', card)
  const have = el('waHave')!
  const hint = el('waHaveHint')!
  have.hidden = !isIosTab()
  hint.hidden = true
  // The installed application keeps accounts of its own: the address is carried there by hand.
  have.onclick = async () => { hint.hidden = !(await copyText(card.canon)) }
  await new Promise<void>((resolve) => { el('waCreate')!.onclick = () => resolve() })
  delete el('mWebAdd')!.dataset.mode
  closeModal('mWebAdd')
}

/** After the start: what the link named is opened, or offered. A channel opens as one that was pressed in a message. */
export async function maybeOpenWebAdd(openPressed: (kind: 'c', address: string) => void): Promise<void> {
  const arrival = takeWebAdd()
  switch (arrival?.kind) {
    case undefined: return
    case 'say': return uiAlert(arrival.text)
    case 'name': return openNameRef(arrival.link)
    case 'channel': return openPressed('c', arrival.address)
    case 'known': return openKnown(arrival.card)
    case 'offer': return offer(arrival.card)
    default: return arrival satisfies never
  }
}

function offer(card: Card): void {
  paint('add', card)
  const name = el<HTMLInputElement>('waName')!
  name.value = ''
  el('waForm')!.onsubmit = (event) => {
    event.preventDefault()
    const problem = state.migrated ? t('migrate.frozenToast') : addContact(card.canon, name.value.trim())
    el('waErr')!.textContent = problem ?? ''
    if (!problem) closeModal('mWebAdd')
  }
  if (!hasTouch()) setTimeout(() => name.focus(), FOCUS_MS)
}

function paint(mode: 'landing' | 'add', card: Card): void {
  el('mWebAdd')!.dataset.mode = mode
  el('waAvatar')!.style.setProperty('--face', colorOfKey(card.sign))
  el('waAddr')!.textContent = card.address
  showText(el('waTitle')!, mode === 'landing' ? 'wa.from' : 'wa.title')
  showText(el('waCreate')!, isIosTab() ? 'wa.createHere' : 'wa.continue')
  el('waErr')!.textContent = ''
  openModal('mWebAdd')
}

/** A page that could also be an installed application on this phone, with a store of its own. */
const isIosTab = (): boolean => onIos() && !(navigator as { standalone?: boolean }).standalone

/** A launch address: `?addr=…` fills the add sheet, and leaves the address bar. */
export function openLaunchAddress(): void {
  const url = new URL(location.href)
  const address = url.searchParams.get('addr')?.trim()
  if (!address) return
  url.searchParams.delete('addr')
  history.replaceState(null, '', url)
  openUnifiedAdd(address)
}

/** The own address: the first thing a new person sees, and the way to be found ever after. */
import { toast } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, copyText, dismissModalEl, el, hasTouch, isNarrow, onSwipe, openModal, showText } from '../kit/index.view.ts'
import { ensureQR } from '../optical/index.ts'
import { qrPngBlob, qrPngCopy, qrPngDownload, qrPngFile } from '../optical/index.view.ts'
import { openAddContact } from './add.view.ts'
import { wireAddressBox } from './address-box.view.ts'
import { avSyncProfile, resumeReview } from './avatars/own.view.ts'
import { drawQr } from './card-qr.view.ts'
import { myCardText, refreshMyCard } from './card.ts'
import { isFlick } from './flick.ts'
import { hideNewInvite, renderInvites } from './invites.view.ts'
import { webLinks } from './weblinks.ts'

const sheet = (): HTMLElement => el('mProfile')!

/** `first`: what a new person is shown instead of a tutorial. */
export function openProfile(options: { first?: boolean } = {}): void {
  sheet().classList.toggle('pf-first', !!options.first)
  showText(el('pfTitle')!, options.first ? 'profile.first' : 'nav.profile')
  refreshMyCard()
  el('myaddr')!.textContent = myCardText()
  wlSyncProfile()
  hideNewInvite()
  renderInvites()
  avSyncProfile()
  openModal('mProfile')
  resumeReview()
  void drawQr(el('qrbox')!, myCardText(), () => sheet().classList.contains('show'))
}

/** The number of links beside the way to them. */
export function wlSyncProfile(): void {
  el('myLinksCount')!.textContent = webLinks().length ? String(webLinks().length) : ''
}

async function copyMyAddr(): Promise<void> {
  toast(t((await copyText(myCardText())) ? 'toast.copied' : 'contact.selectManually'))
}

/** A phone shares; elsewhere the picture goes to the clipboard, or to a file where that takes no pictures. */
async function shareMyQr(): Promise<void> {
  const button = el<HTMLButtonElement>('pfShareQr')!
  if (button.disabled) return
  button.disabled = true
  try {
    const picture = (await ensureQR()) && qrPngBlob(myCardText())
    if (!picture) toast(t('qr.unavailable'))
    else if (!(await sharedOnPhone(picture))) {
      const copied = await qrPngCopy(picture)
      if (!copied) qrPngDownload(picture)
      toast(t(copied ? 'profile.qr_copied' : 'profile.qr_saved'))
    }
  } finally {
    button.disabled = false
  }
}

/** True also when the person thought better of it: then nothing else is tried in its place. */
async function sharedOnPhone(picture: Blob): Promise<boolean> {
  if (!hasTouch()) return false
  // The picture alone: with words beside it, some systems no longer offer to keep it among the photos.
  for (const content of [{ files: [qrPngFile(picture)] }, { text: myCardText() }]) {
    try {
      if (!navigator.canShare?.(content)) continue
      await navigator.share(content)
      return true
    } catch (error) {
      if (/cancel|abort/i.test(String(error))) return true
    }
  }
  return false
}

export function wireProfile(): void {
  wireAddressBox('copyAddr', copyMyAddr)
  el('pfCopy')!.addEventListener('click', () => void copyMyAddr())
  el('pfShareQr')!.addEventListener('click', () => void shareMyQr())
  el('pfAdd')!.addEventListener('click', () => {
    closeModal('mProfile')
    openAddContact()
  })
  wireFlick()
}

/** On a phone a flick up or down puts the sheet away, but never in the middle of a scroll. */
function wireFlick(): void {
  const card = sheet().querySelector('.card')!
  onSwipe(sheet(), isNarrow, ({ dx, dy }) => {
    const flicked = isFlick(dx, dy, card)
    if (flicked) dismissModalEl(sheet())
    return flicked
  })
}

/** One address as a code for another device's camera. */
import { t } from '../base/text.ts'
import { copyText, el, openModal, showText } from '../kit/index.view.ts'
import { ensureQR } from '../optical/index.ts'
import { openQrFullscreen, renderQrInto } from '../optical/index.view.ts'

const SAID_MS = 1500
let shown = ''

export async function showCardQR(card: string, title = ''): Promise<void> {
  if (!card) return
  shown = card
  el('cardQrTitle')!.textContent = title || t('qr.forCamera')
  openModal('mCardQR')
  await drawQr(el('cardQrBox')!, card, () => shown === card)
}

/** Fills the box with the code, or with the reason why there is none. `wanted` is asked again after every wait. */
export async function drawQr(box: HTMLElement, text: string, wanted: () => boolean): Promise<void> {
  box.replaceChildren(t('unlock.loading'))
  const ready = await ensureQR()
  // The sheet paints first: a long code holds the page up for a moment.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  if (!wanted()) return
  if (!ready) box.replaceChildren(t('qr.unavailable'))
  else if (!renderQrInto(box, text)) box.replaceChildren(t('qr.tooLong'))
}

async function copyCard(): Promise<void> {
  const label = el('cardQrCopyText')!
  showText(label, (await copyText(shown)) ? 'copy.done' : 'copy.manual')
  setTimeout(() => showText(label, 'qr.copy'), SAID_MS)
}

export function wireCardQr(): void {
  el('cardQrBox')!.addEventListener('click', ({ currentTarget }) => {
    if ((currentTarget as Element).querySelector('canvas')) openQrFullscreen(shown)
  })
  el('cardQrCopy')!.addEventListener('click', () => void copyCard())
}

/** The small mark beside an address: what a press does, that it worked, or in words that it did not. */
import { t } from '../base/text.ts'
import { el, iconNode } from '../kit/index.view.ts'

const SHOWN_MS = 1600

export function setCopyHint(id: string, ok = false, text = ''): void {
  el(id)?.replaceChildren(text || iconNode(ok ? 'check' : 'copy'))
}

export function showCopied(id: string, copied: boolean): void {
  setCopyHint(id, copied, copied ? '' : t('copy.manual'))
  setTimeout(() => setCopyHint(id), SHOWN_MS)
}

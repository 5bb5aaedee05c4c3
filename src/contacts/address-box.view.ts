/**
 * A long address on the screen. A press anywhere on it copies it; it is no real button, so that its text can also be
 * selected by hand.
 */
import { t } from '../base/text.ts'
import { el, iconNode } from '../kit/index.view.ts'

const SAID_MS = 1600

export function wireAddressBox(id: string, copy: () => Promise<void>): void {
  const box = el(id)!
  box.addEventListener('click', () => {
    const selection = getSelection()
    if (selection?.isCollapsed !== false || !box.contains(selection.anchorNode)) void copy()
  })
  box.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    void copy()
  })
}

/** The small mark in its corner: what a press does, that it worked, or in words that it did not. */
export function setCopyHint(id: string, ok = false, text = ''): void {
  el(id)?.replaceChildren(text || iconNode(ok ? 'check' : 'copy'))
}

export function showCopied(id: string, copied: boolean): void {
  setCopyHint(id, copied, copied ? '' : t('copy.manual'))
  setTimeout(() => setCopyHint(id), SAID_MS)
}

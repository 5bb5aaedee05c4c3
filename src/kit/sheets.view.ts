/**
 * A sheet is an element of class `modal`; it is open exactly while it carries `show`. Nobody keeps a stack: of the open
 * ones, the last in document order lies on top.
 */
import { el } from './element.view.ts'

export function openModal(id: string): void {
  el(id)?.classList.add('show')
}

/** A hidden field that kept the focus would hold the on-screen keyboard open, so the focus leaves first. */
export function closeModal(which: string | HTMLElement): void {
  const sheet = typeof which === 'string' ? el(which) : which
  const focused = document.activeElement
  if (sheet && focused instanceof HTMLElement && focused !== document.body && sheet.contains(focused)) focused.blur()
  sheet?.classList.remove('show')
}

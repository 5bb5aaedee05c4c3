/** The settings lie over the lists and, on a wide screen, over the conversation: whatever opens beneath them closes them. */
import { signal } from '../../base/signal.ts'
import { el, focusBack } from '../../kit/index.view.ts'
import { renderNav } from '../nav/bars.view.ts'
import { place } from '../nav/place.ts'

/** What they covered is seen again. */
export const settingsClosed = signal()

export function openSetPage(): void {
  if (!place.settings) opener = document.activeElement
  cover(true)
}
let opener: Element | null = null

/** Asks nothing: what was typed and not saved is gone when the page opens again. */
export function closeSetPage(): void {
  if (!place.settings) return
  const focused = document.activeElement
  const isFree = focused === document.body || !!el('mSet')?.contains(focused)
  cover(false)
  // Back to what opened them, or the next Tab would begin at the top of the page.
  if (isFree) focusBack(opener)
  opener = null
  settingsClosed.emit()
}

/** Back to the messenger, which the frame knows the way to. */
export const leaveSettings = (): void => leave()
let leave = closeSetPage
export function plugLeave(real: () => void): void {
  leave = real
}

function cover(on: boolean): void {
  place.settings = on
  const page = el('mSet')
  page?.classList.toggle('open', on)
  page?.closest('.side')?.classList.toggle('setopen', on)
  renderNav()
}

/** The settings lie over the lists and, on a wide screen, over the conversation: whatever opens beneath them closes them. */
import { signal } from '../../base/signal.ts'
import { el } from '../../kit/index.view.ts'
import { renderNav } from '../nav/bars.view.ts'
import { place } from '../nav/place.ts'

/** What they covered is seen again. */
export const settingsClosed = signal()

export function openSetPage(): void {
  cover(true)
}

/** Asks nothing: what was typed and not saved is gone when the page opens again. */
export function closeSetPage(): void {
  if (!place.settings) return
  cover(false)
  settingsClosed.emit()
}

function cover(on: boolean): void {
  place.settings = on
  const page = el('mSet')
  page?.classList.toggle('open', on)
  page?.closest('.side')?.classList.toggle('setopen', on)
  renderNav()
}

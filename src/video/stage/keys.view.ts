/** The viewer's keys while a video is shown. */
import { _lb } from '../../viewer/index.view.ts'
import { vidMuteToggle } from './bar.view.ts'
import { vidDur, vidSeekBy, vidSeekTo } from './element.view.ts'
import { vidFsOk, vidFsToggle } from './full.view.ts'
import { vidIdleWake } from './idle.view.ts'
import { vidLbToggle } from './load.view.ts'

const KEYS: Record<string, () => void> = {
  ' ': vidLbToggle, k: vidLbToggle, m: vidMuteToggle, f: () => void (vidFsOk() && vidFsToggle()),
  j: () => vidSeekBy(-10), l: () => vidSeekBy(10), home: () => vidSeekTo(0), end: () => vidSeekTo(vidDur()),
  // There is no zoom.
  '+'() {}, '='() {}, '-'() {}, _() {}, 0() {},
}

export function vidLbKey(event: KeyboardEvent): boolean {
  if (!_lb?.vOn) return false
  vidIdleWake()
  const { key, ctrlKey, metaKey, altKey, shiftKey } = event
  if (ctrlKey || metaKey || altKey) return false
  const at = document.activeElement
  const isSlider = !!at?.matches('.vseek')
  const isArrow = key === 'ArrowLeft' || key === 'ArrowRight'
  // A control that has the focus is pressed by these itself.
  if ((key === ' ' || key === 'Enter') && !isSlider && at?.matches('button, textarea, input')) return false
  if (isArrow && !shiftKey) return isSlider
  const act = isArrow ? () => vidSeekBy(key === 'ArrowLeft' ? -5 : 5) : KEYS[key.toLowerCase()]
  if (!act) return false
  act()
  event.preventDefault()
  return true
}

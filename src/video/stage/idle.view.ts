/** While a video plays, its controls hide after a while. The first touch brings them back and does nothing else. */
import { _lb } from '../../viewer/index.view.ts'
import { isPlaying } from './element.view.ts'
import { flag, flagged, input, stage } from './state.view.ts'

const IDLE_MS = 2500
/** The second tap of a double tap that opened the viewer comes this soon. */
const OPENING_MS = 400

let idleT: ReturnType<typeof setTimeout> | undefined
let wasIdle = false
let downT = 0

export function vidIdleArm(): void {
  clearTimeout(idleT)
  idleT = setTimeout(vidIdleHide, IDLE_MS)
}
export function vidIdleWake(): void {
  flag('vidle', false)
  clearTimeout(idleT)
  if (isPlaying()) vidIdleArm()
}
function vidIdleHide(): void {
  if (!_lb?.vOn || !isPlaying() || stage.load!.seeking || flagged('vmsg')) return
  const at = document.activeElement
  if (at instanceof HTMLElement && at.closest('.vbar, .lbdock, .lbturn')) {
    if (input.byKey) return vidIdleArm()
    // Nobody should press what nobody sees.
    at.blur()
  }
  flag('vidle', true)
}

export function idleOver(): void {
  clearTimeout(idleT)
  wasIdle = false
  flag('vidle', false)
}

export function watchTouches(root: HTMLElement): void {
  root.addEventListener('pointerdown', ({ timeStamp }) => {
    wasIdle = flagged('vidle')
    downT = timeStamp
  }, { capture: true })
  for (const type of ['pointerdown', 'pointermove', 'focusin', 'wheel']) {
    root.addEventListener(type, () => void (_lb?.vOn && vidIdleWake()), { capture: true, passive: true })
  }
}

/** True: the tap is not meant for what lies under it. */
export function vidLbTapEaten(event: MouseEvent): boolean {
  const openedAt = _lb?.openedAt ?? 0
  // A busy page delays the click, not the touch.
  const at = downT > openedAt && downT <= event.timeStamp ? downT : event.timeStamp
  if (at - openedAt < OPENING_MS) return true
  const eaten = wasIdle
  wasIdle = false
  return eaten
}

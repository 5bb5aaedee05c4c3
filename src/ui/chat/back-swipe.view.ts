/** On a phone a quick swipe to the right leaves the chat. One that begins on a message answers it instead. */
import { el, isNarrow } from '../../kit/index.view.ts'

const FAR = 60
const QUICK_MS = 700
const OTHERS = 'input, textarea, button, .msgmenu, .vwave, #composeZone, #miniPlay, .msg[data-mid]'

export const meansBack = (dx: number, dy: number, ms: number): boolean => dx >= FAR && Math.abs(dx) > 1.6 * Math.abs(dy) && ms < QUICK_MS

export function wireBackSwipe(): void {
  const pane = el('chat')
  let start: { x: number; y: number; at: number } | undefined
  pane?.addEventListener('touchstart', (event) => {
    const [touch, second] = event.touches
    const ours = touch && !second && isNarrow() && el('app')?.classList.contains('chatopen') && !(event.target as Element).closest(OTHERS)
    start = ours ? { x: touch.clientX, y: touch.clientY, at: event.timeStamp } : undefined
  }, { passive: true })
  pane?.addEventListener('touchend', (event) => {
    const begun = start
    start = undefined
    const touch = event.changedTouches[0]
    if (begun && touch && meansBack(touch.clientX - begun.x, touch.clientY - begun.y, event.timeStamp - begun.at)) el('chBack')?.click()
  }, { passive: true })
}

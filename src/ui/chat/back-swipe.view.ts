/** On a phone a quick swipe to the right leaves the chat. One that begins on a message answers it instead. */
import { el, isNarrow, onSwipe } from '../../kit/index.view.ts'

const FAR = 60
const QUICK_MS = 700
const OTHERS = 'input, textarea, button, .msgmenu, .vwave, #composeZone, #miniPlay, .msg[data-mid]'

export function wireBackSwipe(): void {
  const open = (): boolean => isNarrow() && !!el('app')?.classList.contains('chatopen')
  onSwipe(el('chat'), (from) => open() && !from.closest(OTHERS), ({ dx, dy, ms }) => {
    const back = dx >= FAR && dx > 1.6 * Math.abs(dy) && ms < QUICK_MS
    if (back) el('chBack')?.click()
    return back
  })
}

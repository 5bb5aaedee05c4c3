/** On a phone a sideways swipe leads from the groups to the channels and back. */
import { el, isNarrow } from '../../kit/index.view.ts'
import { isFeed, place } from '../nav/place.ts'
import { showTab } from './tabs.view.ts'

const SWIPE = 55
/** Up and down is the list's own scrolling. */
const SLOPE = 1.6

export function wireFeedSwipe(): void {
  const list = el('contacts')
  let start: Touch | undefined
  list?.addEventListener('touchstart', ({ touches }) => {
    start = isNarrow() && isFeed(place.navTab) && touches.length === 1 ? touches[0] : undefined
  }, { passive: true })
  list?.addEventListener('touchend', ({ changedTouches: [end] }) => {
    if (!start || !end) return
    const [dx, dy] = [end.clientX - start.clientX, end.clientY - start.clientY]
    start = undefined
    if (Math.abs(dx) >= SWIPE && Math.abs(dx) > SLOPE * Math.abs(dy)) showTab(dx < 0 ? 'channels' : 'groups')
  }, { passive: true })
}

/** On a phone a sideways swipe leads from the groups to the channels and back, and from any other list to the chats. */
import { el, goBack, isNarrow, wireSheetSwipe } from '../../kit/index.view.ts'
import { isFeed, place } from '../nav/place.ts'
import { showTab } from './tabs.view.ts'

const SWIPE = 55
/** Up and down is the list's own scrolling. */
const SLOPE = 1.6

export function wireListSwipe(): void {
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
  // Rows have swipes of their own.
  wireSheetSwipe(list, { back: goBack, ignore: '.contact[data-k], button, a', skipWhen: () => isFeed(place.navTab) })
}

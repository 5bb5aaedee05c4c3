/** On a phone the search of the chats is out of sight until the list is pulled down from its top. */
import { el, isNarrow } from '../../kit/index.view.ts'

const PULL = 48
const PUSH = 36
const SCROLLED = 12

const root = document.documentElement
const reveal = (): void => root.classList.add('searchrevealed')
export const hideSearchBar = (): void => root.classList.remove('searchrevealed')

export function wirePull(): void {
  const list = el('sideScroll')
  const field = el<HTMLInputElement>('search')
  if (!list || !field) return
  const inUse = (): boolean => field.value !== '' || document.activeElement === field
  let start: { y: number; atTop: boolean } | undefined

  list.addEventListener('touchstart', ({ touches }) => {
    start = isNarrow() && touches.length === 1 ? { y: touches[0]!.clientY, atTop: list.scrollTop <= 0 } : undefined
  }, { passive: true })
  list.addEventListener('touchmove', ({ touches }) => {
    if (!start || touches.length !== 1) return
    const dy = touches[0]!.clientY - start.y
    if (start.atTop && dy > PULL && list.scrollTop <= 0) reveal()
    // Also where the list is too short to scroll.
    else if (dy < -PUSH && !inUse()) hideSearchBar()
  }, { passive: true })
  // Nobody pulls with a mouse in a narrow window, or by keys.
  list.addEventListener('wheel', ({ deltaY }) => {
    if (isNarrow() && deltaY < 0 && list.scrollTop <= 0) reveal()
  }, { passive: true })
  field.addEventListener('focus', reveal)
  list.addEventListener('scroll', () => {
    if (list.scrollTop > SCROLLED && !inUse()) hideSearchBar()
  }, { passive: true })
}

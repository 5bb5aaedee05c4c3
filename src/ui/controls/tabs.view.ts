/** Going from one list to another, by the bar of a phone or the rail of a wide window. */
import { device } from '../../base/device.ts'
import { selectContact } from '../../contacts/index.ts'
import { openProfile } from '../../contacts/index.view.ts'
import { effectiveTheme, el, isNarrow, isStill, onLayoutChange, setThemePref, type Look } from '../../kit/index.view.ts'
import { lockNow } from '../../lock/index.ts'
import { SAVED_KEY } from '../../state/state.ts'
import { openAbout } from '../about/about.view.ts'
import { walk } from '../frame/keys.view.ts'
import { renderContacts } from '../list/list.view.ts'
import { railSync } from '../nav/bars.view.ts'
import { markCallsSeen } from '../nav/call-log.ts'
import { place, type NavTab } from '../nav/place.ts'
import { endSearch } from '../search/search.view.ts'
import { closeSetPage } from '../settings/cover.view.ts'
import { openSettings } from '../settings/late.view.ts'
import { hideSearchBar } from './pull.view.ts'
import { closeSwipeRows } from './row-swipe.view.ts'

/** Another list, from its top. Pressed again, the same one is built anew. */
export function showTab(tab: NavTab): void {
  place.navTab = tab
  closeSetPage()
  endSearch()
  hideSearchBar()
  closeSwipeRows()
  renderContacts()
  const list = el('sideScroll')
  if (list) list.scrollTop = 0
}

/** A list of the rail. Saved is a chat, and stays lit while it is open. */
function railFilter(key: string): void {
  place.railSaved = key === 'saved'
  if (key === 'saved') selectContact(SAVED_KEY)
  if (key === 'calls') markCallsSeen()
  showTab(key === 'saved' ? 'chats' : key as NavTab)
}

const THEME_DARK = 'zelna_theme_dark'
const isDarkLook = (look: string | null): look is Look => look === 'dark' || look === 'default' || look === 'glass'

/** Between light and the dark look one came from. Either way it is a choice, and following the system ends. */
function railToggleTheme(): void {
  const look = effectiveTheme()
  if (look === 'light') {
    const dark = device.get(THEME_DARK)
    setThemePref(isDarkLook(dark) ? dark : 'default')
  } else {
    device.set(THEME_DARK, look)
    setThemePref('light')
  }
  railSync()
}

export function wireTabs(): void {
  const bar = el('bottomNav')
  bar?.addEventListener('click', ({ target }) => {
    const tab = (target as Element).closest<HTMLElement>('[data-nav]')?.dataset.nav
    if (tab) showTab(tab as NavTab)
  })
  bar?.addEventListener('pointerdown', ({ target }) => tabPressFx((target as Element).closest<HTMLElement>('.navbtn')))
  wireRail()
  onLayoutChange(() => {
    if (place.navTab === (isNarrow() ? 'calls' : 'more')) place.navTab = 'chats'
    renderContacts()
  })
}

/** Under the finger, before the click builds the list. The animations belong to no class, so the repaint doesn't cut them short. */
function tabPressFx(button: HTMLElement | null): void {
  if (!button || isStill()) return
  button.animate([{ opacity: 0.16, scale: 0.3 }, { opacity: 0, scale: 1 }], { duration: 420, easing: 'ease-out', pseudoElement: '::before' })
  button.querySelector('.icon')?.animate({ scale: [1, 0.84, 1.06, 1] }, { duration: 320, easing: 'ease-out' })
}

function wireRail(): void {
  const rail = el('leftRail')
  const inner = el('railIn')
  if (!rail || !inner) return
  for (const button of rail.querySelectorAll<HTMLElement>('[data-rail]')) {
    button.addEventListener('click', () => railFilter(button.dataset.rail!))
  }
  el('railLogo')?.addEventListener('click', openAbout)
  el('btnProfile')?.addEventListener('click', () => openProfile())
  el('btnSettings')?.addEventListener('click', openSettings)
  el('railTheme')?.addEventListener('click', railToggleTheme)
  el('railLock')?.addEventListener('click', lockNow)
  rail.addEventListener('keydown', (event) => void walk(event, inner.querySelectorAll('button')))
  wireOverflow(inner)
}

/** A rail taller than its window scrolls, and says at which end there is more. */
function wireOverflow(inner: HTMLElement): void {
  const more = el('railMore')
  const look = (): void => {
    const above = inner.scrollTop > 1
    const below = inner.scrollHeight - inner.clientHeight - inner.scrollTop > 1
    more?.toggleAttribute('hidden', !above && !below)
    more?.classList.toggle('up', above && !below)
  }
  inner.addEventListener('scroll', look, { passive: true })
  const sizes = new ResizeObserver(look)
  for (const part of [inner, ...inner.children]) sizes.observe(part)
  more?.addEventListener('click', () => {
    const behavior = isStill() ? 'auto' : 'smooth'
    if (more.classList.contains('up')) inner.scrollTo({ top: 0, behavior })
    else inner.scrollBy({ top: inner.clientHeight * 0.8, behavior })
  })
}

/** What the card of a site says, by what the window can do and whether its tick is set. */

/** A press on its way may have been meant for what lay there before. */
export const SITE_CARD_ARMED_MS = 500
const MOST_PATH = 300

export interface SiteCardView {
  tickRow: boolean
  warn: boolean
  login: boolean
  label: 'site.open' | 'site.signIn'
  gets: 'site.getsGuest' | 'site.getsLogin'
}

export function siteCardView(can: boolean, ticked: boolean): SiteCardView {
  const login = can && ticked
  return { tickRow: can, warn: login, login, label: login ? 'site.signIn' : 'site.open', gets: login ? 'site.getsLogin' : 'site.getsGuest' }
}

export const siteCardArmed = (at: number, now: number): boolean => now - at >= SITE_CARD_ARMED_MS

/** Nothing for the site's first page. */
export function shownPath(path: string): string {
  if (path === '/') return ''
  return path.length > MOST_PATH ? `${path.slice(0, MOST_PATH)}…` : path
}

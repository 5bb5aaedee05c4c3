/** What replaces the page when a start cannot go on. Built from plain text: the page's policy admits no inline script. */
import { t } from '../base/text.ts'
import { el, make } from '../kit/index.view.ts'

const TITLE = 'boot.failTitle'
/** What the page's first script found missing in this browser: the key of the words for it. Whatever failed then failed of that. */
const lacking = (): string => (globalThis as { __zelnaLacks?: string }).__zelnaLacks ?? ''

/** At most one such screen stands, the watchdog's included; a later message replaces the text of its message line. */
export function showBootError(error?: unknown, message?: string): void {
  if (error) console.error('Zelna: boot failed', (error as Error).message || error)
  // Before any words came nothing could be said here: the page's own watch does.
  if (t(TITLE) === TITLE) return
  try {
    hideLoadingCover()
    const standing = el('bootErr')
    if (standing) {
      if (message && !lacking()) standing.children[1]!.textContent = message
      return
    }
    const screen = make('div')
    screen.id = 'bootErr'
    screen.setAttribute('role', 'alert')
    const reload = make('button', 'btn primary', t('boot.reload'))
    reload.type = 'button'
    reload.addEventListener('click', () => location.reload())
    screen.append(make('h1', '', t(TITLE)), make('p', '', lacking() ? t(lacking()) : message || t('boot.failBody')), reload)
    ;(document.body || document.documentElement).append(screen)
  } catch {
    // Nothing is left to show it with; the console has the reason.
  }
}

/** Covers the page while a record without a password waits for the core. */
export function showLoadingCover(): void {
  if (el('bootCover')) return
  const cover = make('div')
  cover.id = 'bootCover'
  cover.setAttribute('role', 'status')
  const mark = document.querySelector('#bootConnect .mark')?.cloneNode(true)
  cover.append(...(mark ? [mark] : []), make('p', '', t('boot.loading')))
  document.body.append(cover)
}
export function hideLoadingCover(): void {
  el('bootCover')?.remove()
}

/** A driven browser calls every page visible, also one behind another tab: so the page itself is told what it wants to know. */
import type { Page } from 'playwright-core'

/** Goes in `before` of whoever is to leave. */
export const canHide = `
  Object.defineProperty(document, 'hidden', { get: () => !!globalThis.away })
  Object.defineProperty(document, 'visibilityState', { get: () => (globalThis.away ? 'hidden' : 'visible') })
  globalThis.leave = (away) => { globalThis.away = away; document.dispatchEvent(new Event('visibilitychange')) }
`

export const hide = (page: Page, away: boolean): Promise<unknown> => page.evaluate(`leave(${away})`)

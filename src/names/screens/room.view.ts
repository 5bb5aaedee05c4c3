/** The screens of names, which come with the first press or once their network is there. */
import { makeNewDomain } from './domain.view.ts'
import { makeDomains } from './domains.view.ts'
import { makeNewNick } from './nick.view.ts'
import { makeNicks } from './nicks.view.ts'
import { makeNameCard } from './open.view.ts'
import { makeKeys, makeNewServer } from './servers.view.ts'
import { makeSiteCard } from './site.view.ts'
import { wireRows } from './rows.view.ts'
import { wireSuggestions } from './suggest.view.ts'

export { openName, openSite } from './open.view.ts'
export { openDomain } from './domain.view.ts'
export { openDomains } from './domains.view.ts'
export { openNick } from './nick.view.ts'
export { openNicks } from './nicks.view.ts'
export { hint, linesOf, rows, way, written } from './rows.view.ts'
export { openSiteCard } from './site.view.ts'

export function wire(): void {
  // The later ones lie over the earlier ones.
  makeNicks()
  makeDomains()
  makeNewNick()
  makeNewDomain()
  makeNewServer()
  makeKeys()
  makeSiteCard()
  makeNameCard()
  wireRows()
  wireSuggestions()
}

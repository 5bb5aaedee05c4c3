/** The screens of names, which come with the first press or once their network is there. */
import { uiAlert } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { namesMoved, namesState } from '../now.ts'
import { makeNewDomain } from './domain.view.ts'
import { makeDomains } from './domains.view.ts'
import { makeNewNick } from './nick.view.ts'
import { makeNicks } from './nicks.view.ts'
import { makeNameCard } from './open.view.ts'
import { makeKeys, makeNewServer } from './servers.view.ts'
import { askNames } from './sheet.view.ts'
import { makeSiteCard } from './site.view.ts'
import { wireRows } from './rows.view.ts'
import { wireSuggestions } from './suggest.view.ts'

export { openName, openSite } from './open.view.ts'
export { openDomain } from './domain.view.ts'
export { openDomains } from './domains.view.ts'
export { openNick } from './nick.view.ts'
export { openNicks } from './nicks.view.ts'
export { linesOf, rows } from './rows.view.ts'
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
  namesMoved.on(tellOfAnew)
  tellOfAnew()
}

let isTelling = false
/** Once: with a new registry that knows nothing of theirs, people have to take their names again. */
function tellOfAnew(): void {
  const { anew } = namesState()
  if (!anew || isTelling) return
  isTelling = true
  const words = ['ns.reset.title', 'ns.reset.text', ...(anew.names ? ['ns.reset.names'] : []), ...(anew.vouchers ? ['ns.reset.vouchers'] : [])]
  void uiAlert(words.map((key) => t(key)).join('\n\n')).then(() => askNames()).then((names) => names.heardOfAnew?.()).catch(() => {})
    .finally(() => (isTelling = false))
}

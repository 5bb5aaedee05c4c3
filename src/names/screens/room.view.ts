/** The screens of names, which come with the first press or once their network is there. */
import { makeNewNick } from './nick.view.ts'
import { makeNicks } from './nicks.view.ts'
import { makeNameCard } from './open.view.ts'
import { wireRows } from './rows.view.ts'
import { wireSuggestions } from './suggest.view.ts'

export { openName } from './open.view.ts'
export { openNick } from './nick.view.ts'
export { openNicks } from './nicks.view.ts'
export { hint, linesOf, rows, way } from './rows.view.ts'

export function wire(): void {
  // The later ones lie over the earlier ones.
  makeNicks()
  makeNewNick()
  makeNameCard()
  wireRows()
  wireSuggestions()
}

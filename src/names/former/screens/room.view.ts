/** Today's screens of names, and the one that only the first registry needs. */
import { namesMoved, namesState } from '../../now.ts'
import { count } from '../../screens/figures.ts'
import { rows as today, wire as wireToday } from '../../screens/room.view.ts'
import type { NamesRow } from '../../screens/rows.view.ts'
import { firstRoom } from '../room.ts'
import { makeVouchers, openVouchers, tellReset } from './vouchers.view.ts'
import { say, words } from './words.ts'

export { linesOf, openDomain, openDomains, openName, openNick, openNicks, openSite, openSiteCard } from '../../screens/room.view.ts'

export function rows(): readonly NamesRow[] {
  const room = firstRoom()
  if (!room || namesState().network === 'none') return today()
  const { n } = room.vouchers.state()
  return [...today(), { id: 'menuVouchers', icon: 'ticket', hue: 40, label: say(words.title), value: n ? count(n) : '', open: openVouchers }]
}

export function wire(): void {
  wireToday()
  makeVouchers()
  void tellReset()
  namesMoved.on(() => void tellReset())
}

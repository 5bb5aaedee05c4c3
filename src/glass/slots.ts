/** Bending light is dear: a few controls do it at once, and what lies on top of the others comes first. */
export const SLOTS = 6
/** From here on a control takes the place of a lesser one: menus and the viewer, not every notice. */
export const TAKES_FROM = 95

interface Holder {
  readonly prio: number
}

/** True: there is room. A holder: it has to go. False: none of both. */
export function claimSlot<H extends Holder>(holders: readonly H[], prio: number): boolean | H {
  if (holders.length < SLOTS) return true
  let least: H | undefined
  for (const holder of holders) if (holder.prio < prio && (!least || holder.prio < least.prio)) least = holder
  return prio >= TAKES_FROM && least ? least : false
}

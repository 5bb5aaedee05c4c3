/** Places on the screen that every kind of conversation and message may fill. */
import { el } from '../kit/index.view.ts'

/** The bubble of a message, while it is on the screen: what changes all the time changes it in place. */
export const bubbleOf = (id: string): HTMLElement | undefined =>
  el('log')?.querySelector<HTMLElement>(`.msg[data-mid="${CSS.escape(id)}"]`) ?? undefined

/** The strip below the head. Painted when `facts` change: a button that somebody is about to press must not be replaced under the finger. */
export function paintBanner(facts: string, build: () => Node[]): void {
  const banner = el('chBanner')
  if (!banner || banner.dataset.facts === facts) return
  banner.dataset.facts = facts
  banner.replaceChildren(...build())
}

import { sleep } from '../base/time.ts'
import { el, make } from './element.view.ts'
import { LG2 } from './glass.view.ts'

const LONG = 60

/** A screen reader reads what comes into a place that it knows. A place that comes with its words stays silent. */
export const toldIn = (): HTMLElement => el('told') ?? document.body

/** A short notice that asks for no answer. Each one comes and goes on its own, or when what it speaks of is over. */
export function toast(text: unknown, until?: Promise<unknown>): void {
  const words = text == null ? '' : String(text)
  const long = words.length > LONG
  const card = make('div', long ? 'toast long' : 'toast')
  // A surface may fade its children while it stays opaque itself, so the text is a child.
  card.append(make('span', '', words))
  toldIn().append(card)
  LG2.attach(card, { prio: 90, strong: true, fade: true })
  requestAnimationFrame(() => card.classList.add('show'))
  const read = sleep(long ? Math.min(7000, 1800 + words.length * 40) : 1800)
  void Promise.allSettled([read, until]).then(() => {
    card.classList.remove('show')
    setTimeout(() => card.remove(), 300)
  })
}

/**
 * On a phone the heads and the composer float over what scrolls. The styles need their heights, so that nothing ends up hidden
 * below them. Observers run between layout and painting: the log never shows a jump.
 */
import { el, isNarrow } from '../../kit/index.view.ts'
import { placeCards } from '../cards/cards.view.ts'
import { giveWay, settle } from './log/place.view.ts'

/** Above the reply card. */
const CARD_GAP = 4
/** Where notices float while there is no composer. */
const NO_COMPOSER = 74

const written = new Map<string, number>()
/** True when the value is another one. */
function write(name: string, value: number, target: HTMLElement = document.documentElement): boolean {
  if (written.get(name) === value) return false
  written.set(name, value)
  target.style.setProperty(name, `${value}px`)
  return true
}

const heightOf = (id: string): number => el(id)?.offsetHeight ?? 0

/** The height of the head. A hidden pane measures nothing and keeps its last value. */
function syncTop(): void {
  const pane = el('chatView')
  const height = heightOf('chTop')
  if (!pane || !height) return
  placeCards()
  const before = written.get('--chTopH') ?? height
  if (!write('--chTopH', height, pane)) return
  if (isNarrow()) giveWay(height - before)
  else settle()
}

/** The head of the list. On a wide screen it has no box. */
function syncSide(): void {
  const head = el('sideTop')
  if (head?.offsetHeight) write('--sideTopH', head.offsetHeight, head.parentElement!)
}

/** The composer with all that stands above it. Called in the task that shows or hides a card, too. */
export function syncFloat(): void {
  const pane = el('chatView')
  if (!pane || pane.hidden || !pane.offsetParent) return
  const card = heightOf('replyBar')
  const reply = card && card + CARD_GAP
  const all = heightOf('composeZone')
  write('--composeH', heightOf('composeBar') || NO_COMPOSER)
  write('--cfZone', all)
  const changed = [write('--cfH', all - reply, pane), write('--cfReply', reply, pane)]
  if (changed.includes(true) && isNarrow()) settle()
}

export function wireFloat(): void {
  if (typeof ResizeObserver === 'undefined') return
  const watch = (sync: () => void, ...ids: string[]): void => {
    const observer = new ResizeObserver(sync)
    for (const id of ids) {
      const node = el(id)
      // A safe area that changes with the keyboard only moves the padding.
      if (node) observer.observe(node, { box: 'border-box' })
    }
    sync()
  }
  watch(syncTop, 'chTop')
  watch(syncSide, 'sideTop')
  watch(syncFloat, 'composeZone', 'chatView')
  // Whatever takes height from the log scrolls nothing by itself. A folded call lies over its end, and so do notices, for which
  // it is padded.
  watch(settle, 'callMini')
  new ResizeObserver(settle).observe(el('log')!)
}

/**
 * The way back down from a long history, with the number of messages that came in meanwhile. It follows the log from
 * outside: what was painted, how far it is scrolled. Counting runs after a frame is painted and forces no layout.
 */
import { shownConversation } from '../../../chats/index.ts'
import { el, isNarrow } from '../../../kit/index.view.ts'
import { state } from '../../../state/state.ts'
import { focusComposer } from '../composer/focus.view.ts'
import { forgetHistory, paintLog } from './log.view.ts'
import { follow, letGo } from './place.view.ts'

/** Two thresholds, so that the button does not flicker at one. */
const JTL_SHOW = 50
const JTL_HIDE = 45

interface Count {
  chat: string | null
  /** Messages on the screen from top to bottom, service lines left out; null after a repaint. */
  items: HTMLElement[] | null
  /** Ids of those that the reader has had before the eyes, and the repaint for which that was last settled. */
  seen: Set<string>
  seenFor: HTMLElement[] | null
}
const unopened = (chat: string | null): Count => ({ chat, items: null, seen: new Set(), seenFor: null })
export let count = unopened(null)

/** What counting costs, in milliseconds. */
export const took = { n: 0, sum: 0, max: 0 }

let queued = false
/** At most one count a frame, right after it was painted. */
function jtlQueue(): void {
  if (queued) return
  queued = true
  requestAnimationFrame(() => setTimeout(jtlSync))
}

function jtlSync(): void {
  queued = false
  const begun = performance.now()
  countBelow()
  const ms = performance.now() - begun
  took.n++
  took.sum += ms
  took.max = Math.max(took.max, ms)
}

/** `anew`: also what is on the screen is looked up again. */
export function countBelow(anew = false): void {
  const log = el('log')
  if (!log) return
  if (anew) count.items = null
  const chat = log.offsetParent ? state.selected : null
  const fresh = chat !== count.chat
  if (fresh) startAnew(chat)
  if (chat === null) return

  const stale = !count.items || count.items[0]?.isConnected === false || count.items.at(-1)?.isConnected === false
  const items = stale ? [...log.querySelectorAll<HTMLElement>('.msg:not(.sys)')] : count.items!
  count.items = items
  const firstBelow = atEnd(log) ? items.length : findFrom(items, visibleEnd(log))
  const below = items.length - firstBelow

  let unseen = 0
  if (fresh || (below === 0 && count.seenFor !== items)) {
    // Who was led to an older message has not read the new ones.
    const unread = below && shownConversation()?.unread
    const latest = new Set(unread ? items.filter((item) => item.classList.contains('them')).slice(-unread) : [])
    count.seen = new Set(items.filter((item) => !latest.has(item)).map(keyOf))
    count.seenFor = items
  }
  if (below > 0) unseen = countUnseen(items, firstBelow)
  setBadge(unseen)
  if (!fresh) show(below > (isShown() ? JTL_HIDE : JTL_SHOW))
}

function startAnew(chat: string | null): void {
  count = unopened(chat)
  setBadge(0)
  show(false, true)
}

/** From the newest back to the first one read. What the reader has scrolled past counts as read. */
function countUnseen(items: readonly HTMLElement[], firstBelow: number): number {
  let unseen = 0
  for (let at = items.length - 1; at >= 0 && !count.seen.has(keyOf(items[at]!)); at--) {
    if (!items[at]!.classList.contains('them')) continue
    if (at >= firstBelow) unseen++
    else count.seen.add(keyOf(items[at]!))
  }
  return unseen
}

const keyOf = (item: HTMLElement): string => item.dataset.mid ?? ''
const atEnd = (log: HTMLElement): boolean => log.scrollHeight - log.scrollTop - log.clientHeight < 1

/** Where the messages disappear behind the composer. */
function visibleEnd(log: HTMLElement): number {
  const pane = el('chatView')!.style
  const covered = (name: string, unknown: number): number => parseFloat(pane.getPropertyValue(name)) || unknown
  const composer = isNarrow() ? covered('--cfH', 64) + 12 : 0
  return log.getBoundingClientRect().bottom - (isNarrow() ? covered('--cfReply', 0) : 0) - composer
}

function findFrom(items: readonly HTMLElement[], edge: number): number {
  let low = 0
  let high = items.length
  while (low < high) {
    const middle = (low + high) >> 1
    if (items[middle]!.getBoundingClientRect().top < edge) low = middle + 1
    else high = middle
  }
  return low
}

function setBadge(n: number): void {
  const badge = el('jtlN')
  const text = n > 99 ? '99+' : n ? String(n) : ''
  if (badge && badge.textContent !== text) badge.textContent = text
}

const isShown = (): boolean => !!el('jtl')?.classList.contains('on')

function show(on: boolean, atOnce = false): void {
  const button = el('jtl')
  if (!button || on === isShown()) return
  button.classList.toggle('on', on)
  if (atOnce) for (const animation of button.getAnimations()) animation.finish()
}

// ── Back to the newest message ───────────────────────────────────────────────────────────────────────────────────────

function jtlGo(event: MouseEvent): void {
  const log = el('log')
  const chat = shownConversation()
  if (!log || !chat) return
  const paged = forgetHistory(chat)
  if (paged) {
    follow()
    paintLog(chat)
  }
  follow({ glide: true, afar: paged })
  // From the keyboard: the button is about to go, and takes the focus with it.
  if (event.detail === 0) focusAfter(log)
}

function focusAfter(log: HTMLElement): void {
  if (!isNarrow() && el('text')?.offsetParent) focusComposer()
  else log.focus({ preventScroll: true })
}

export function wireJump(): void {
  const button = el('jtl')
  const log = el('log')
  if (!button || !log) return
  button.addEventListener('click', jtlGo)
  // The composer keeps the focus, and a phone its keyboard.
  button.addEventListener('mousedown', (event) => event.preventDefault())
  button.addEventListener('wheel', (event) => {
    if (event.ctrlKey) return
    event.preventDefault()
    letGo()
    const unit = [1, 16, log.clientHeight][event.deltaMode] ?? 1
    log.scrollBy(event.deltaX * unit, event.deltaY * unit)
  }, { passive: false })
  log.addEventListener('scroll', jtlQueue, { passive: true })
  new MutationObserver(() => {
    count.items = null
    if (state.selected !== count.chat) startAnew(null)
    jtlQueue()
  }).observe(log, { childList: true })
  // Not its content: the padding follows the floating head and composer.
  new ResizeObserver(jtlQueue).observe(log, { box: 'border-box' })
}

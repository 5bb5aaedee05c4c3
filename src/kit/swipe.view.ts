/** Swipes of one finger. Never on the whole page: lists, rows and viewers have swipes of their own. */

/** One finger's way over a surface, from touch to release. */
export interface Swipe {
  dx: number
  dy: number
  ms: number
  /** Where it began. */
  from: Element
}

/** `mine`: a touch that begins there counts. `act` answers whether it did something: then the click that trails it is lost. */
export function onSwipe(surface: HTMLElement | null, mine: (from: Element) => boolean, act: (swipe: Swipe) => boolean): void {
  let start: { x: number; y: number; at: number; from: Element } | undefined
  let spent = false
  surface?.addEventListener('touchstart', ({ touches, target, timeStamp }) => {
    // Not every swipe is trailed by a click: the next touch is a new one.
    spent = false
    const [touch, second] = touches
    start = touch && !second && target instanceof Element && mine(target)
      ? { x: touch.clientX, y: touch.clientY, at: timeStamp, from: target } : undefined
  }, { passive: true })
  surface?.addEventListener('touchcancel', () => { start = undefined }, { passive: true })
  surface?.addEventListener('touchend', ({ changedTouches: [end], timeStamp }) => {
    const begun = start
    start = undefined
    if (!begun || !end) return
    // Only afterwards: the action may press a close control itself.
    spent = act({ dx: end.clientX - begun.x, dy: end.clientY - begun.y, ms: timeStamp - begun.at, from: begun.from })
  }, { passive: true })
  surface?.addEventListener('click', (event) => {
    if (!spent) return
    spent = false
    event.stopPropagation()
    event.preventDefault()
  }, { capture: true })
}

export interface SwipeOptions {
  /** Swipe to the left. */
  back?: () => void
  /** Swipe to the right; learns where it began. */
  onRight?: (from: Element) => void
  /** Swipe down at the very top. */
  dismiss?: () => void
  /** A touch that begins inside these is not ours. */
  ignore?: string
  /** Not now. */
  skipWhen?: () => boolean
}

const FAR = 80
const FAR_DOWN = 90
const DRIFT = 60
const TOP = 8
const TYPING = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])'

const wired = new WeakSet<HTMLElement>()

/** The same ways out for every sheet and screen. Each surface once. */
export function wireSheetSwipe(surface: HTMLElement | null, options: SwipeOptions): void {
  if (!surface || wired.has(surface)) return
  wired.add(surface)
  const mine = (from: Element): boolean =>
    !options.skipWhen?.() && !from.closest(TYPING) && !(options.ignore && from.closest(options.ignore))
  onSwipe(surface, mine, (swipe) => {
    const action = swipeAction(swipe, surface, options)
    action?.(swipe.from)
    return !!action
  })
}

function swipeAction(
  { dx, dy }: Swipe, surface: HTMLElement, { back, onRight, dismiss }: SwipeOptions,
): ((from: Element) => void) | undefined {
  if (back && dx < -FAR && Math.abs(dy) < DRIFT) return back
  if (onRight && dx > FAR && Math.abs(dy) < DRIFT) return onRight
  const atTop = (): boolean => surface.scrollTop <= TOP && (surface.querySelector('.card')?.scrollTop ?? 0) <= TOP
  return dismiss && Math.abs(dx) < DRIFT && dy > FAR_DOWN && atTop() ? dismiss : undefined
}

/**
 * One way back, however a person asks for it: Escape, the system's own button, a swipe, a tap beside a sheet. The topmost
 * layer goes first, so that nothing closes the chat under an open menu. A sheet is closed by its own close control, and
 * whoever waits for its answer learns that there is none.
 */
import { closeModal } from './sheets.view.ts'

/** True: something was closed, and this "back" is spent. */
export type BackStep = () => boolean

export interface BackLayers {
  /** What may lie over every sheet, the topmost first. */
  over: readonly BackStep[]
  /** Sheets with an end of their own, by id. False: close it like any other. */
  sheets: Readonly<Record<string, BackStep>>
  /** The screens below the sheets, the innermost first. */
  under: readonly BackStep[]
}
let layers: BackLayers = { over: [], sheets: {}, under: [] }
export function plugBack(real: BackLayers): void {
  layers = real
}

export function goBack(): boolean {
  try {
    if (layers.over.some((step) => step())) return true
    const sheet = [...document.querySelectorAll<HTMLElement>('.modal.show')].at(-1)
    if (!sheet) return layers.under.some((step) => step())
    // Also a sheet that stays open takes the "back": what lies under it must not move.
    dismissModalEl(sheet)
    return true
  } catch (error) {
    console.warn('Zelna: back:', error instanceof Error ? error.message : error)
    return false
  }
}

export function dismissModalEl(sheet: HTMLElement): void {
  if (layers.sheets[sheet.id]?.()) return
  const control = sheet.querySelector<HTMLElement>('[data-close]')
  if (control) control.click()
  else closeModal(sheet)
}

/** Once, for the life of the page. */
export function startBack(): void {
  ;(globalThis as { __zelnaBack?: () => boolean }).__zelnaBack = goBack
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && !event.isComposing && goBack()) event.preventDefault()
  })
  // A selection that ends beside the card is no tap beside it.
  let pressed: EventTarget | null = null
  document.addEventListener('pointerdown', ({ target }) => { pressed = target }, { passive: true })
  document.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element)) return
    if (target.matches('.modal.show') && pressed === target) dismissModalEl(target as HTMLElement)
    const sheet = target.closest('[data-close]')?.closest<HTMLElement>('.modal')
    if (sheet) closeModal(sheet)
  })
}

export interface SwipeOptions {
  /** Swipe to the left. */
  back?: () => void
  /** Swipe to the right; learns where it began. */
  onRight?: (start: Element) => void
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

/** Each surface once; never the whole page, since feeds, rows and the viewer have swipes of their own. */
export function wireSheetSwipe(surface: HTMLElement | null, options: SwipeOptions): void {
  if (!surface || wired.has(surface)) return
  wired.add(surface)
  let start: { x: number; y: number; target: Element } | undefined
  /** A swipe that did something swallows the click that trails it. */
  let spent = false

  surface.addEventListener('touchstart', ({ touches, target }) => {
    start = undefined
    if (touches.length !== 1 || options.skipWhen?.() || !(target instanceof Element)) return
    if (target.closest(TYPING) || (options.ignore && target.closest(options.ignore))) return
    start = { x: touches[0]!.clientX, y: touches[0]!.clientY, target }
    spent = false
  }, { passive: true })
  surface.addEventListener('touchcancel', () => { start = undefined }, { passive: true })
  surface.addEventListener('touchend', ({ changedTouches }) => {
    const begun = start
    start = undefined
    if (!begun) return
    const dx = changedTouches[0]!.clientX - begun.x
    const dy = changedTouches[0]!.clientY - begun.y
    const action = swipeAction(dx, dy, surface, options)
    if (!action) return
    // Only afterwards: the action may press a close control itself.
    action(begun.target)
    spent = true
  }, { passive: true })
  surface.addEventListener('click', (event) => {
    if (!spent) return
    spent = false
    event.stopPropagation()
    event.preventDefault()
  }, { capture: true })
}

function swipeAction(
  dx: number, dy: number, surface: HTMLElement, { back, onRight, dismiss }: SwipeOptions,
): ((start: Element) => void) | undefined {
  if (back && dx < -FAR && Math.abs(dy) < DRIFT) return back
  if (onRight && dx > FAR && Math.abs(dy) < DRIFT) return onRight
  const atTop = (): boolean => surface.scrollTop <= TOP && (surface.querySelector('.card')?.scrollTop ?? 0) <= TOP
  return dismiss && Math.abs(dx) < DRIFT && dy > FAR_DOWN && atTop() ? dismiss : undefined
}

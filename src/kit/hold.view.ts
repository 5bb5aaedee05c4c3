/** A finger that rests on something opens its menu; not every phone tells a page of that by itself. */

const HOLD_MS = 480
/** A finger trembles: some phones report each pixel of it. */
const STEADY_PX = 10
/** After the release. */
const CLICK_MS = 400

/**
 * `rested` is told what was pressed, and answers whether it opened anything. Each finger has a timer of its own:
 * a second one, or a fast double tap, leaves none behind.
 */
export function wireHold(area: HTMLElement, pressable: string, rested: (target: Element, press: PointerEvent) => boolean): void {
  const held = new Map<number, { opens: ReturnType<typeof setTimeout>; x: number; y: number }>()
  const release = ({ pointerId }: PointerEvent): void => {
    clearTimeout(held.get(pointerId)?.opens)
    held.delete(pointerId)
  }
  area.addEventListener('pointerdown', (event) => {
    const target = event.target as Element
    if (event.button !== 0 || !target.closest(pressable)) return
    release(event)
    const opens = setTimeout(() => {
      held.delete(event.pointerId)
      if (rested(target, event)) swallowClick()
    }, HOLD_MS)
    held.set(event.pointerId, { opens, x: event.clientX, y: event.clientY })
  })
  area.addEventListener('pointermove', (event) => {
    const from = held.get(event.pointerId)
    if (from && Math.hypot(event.clientX - from.x, event.clientY - from.y) > STEADY_PX) release(event)
  })
  for (const end of ['pointerup', 'pointercancel', 'pointerleave'] as const) area.addEventListener(end, release)
}

/** The finger leaves where the menu now lies: its click must choose nothing there. */
function swallowClick(): void {
  const stop = new AbortController()
  const once = { capture: true, once: true, signal: stop.signal }
  addEventListener('click', (event) => {
    event.preventDefault()
    event.stopPropagation()
    stop.abort()
  }, once)
  for (const end of ['pointerup', 'pointercancel']) addEventListener(end, () => setTimeout(() => stop.abort(), CLICK_MS), once)
}

/** A finger that rests on something opens its menu; not every phone tells a page of that by itself. */

const HOLD_MS = 480
/** After the release. */
const CLICK_MS = 400

/**
 * `rested` is told what was pressed, and answers whether it opened anything. Each finger has a timer of its own:
 * a second one, or a fast double tap, leaves none behind.
 */
export function wireHold(area: HTMLElement, pressable: string, rested: (target: Element, press: PointerEvent) => boolean): void {
  const held = new Map<number, ReturnType<typeof setTimeout>>()
  const release = ({ pointerId }: PointerEvent): void => {
    clearTimeout(held.get(pointerId))
    held.delete(pointerId)
  }
  area.addEventListener('pointerdown', (event) => {
    const target = event.target as Element
    if (event.button !== 0 || !target.closest(pressable)) return
    release(event)
    held.set(event.pointerId, setTimeout(() => {
      held.delete(event.pointerId)
      if (rested(target, event)) swallowClick()
    }, HOLD_MS))
  })
  for (const end of ['pointerup', 'pointermove', 'pointercancel', 'pointerleave'] as const) area.addEventListener(end, release)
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

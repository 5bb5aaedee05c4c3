/**
 * Ten seconds on the product's mark open what the shell itself knows of its network: for whoever has to find out why a phone does
 * not connect. Nobody comes there by chance, and a shell without such a screen has no such gate.
 */
import { adoptStyle, el, isNarrow } from '../kit/index.view.ts'

const HOLD_MS = 10_000
/** From here on the mark shows that it is being held. */
const CUE_MS = 3000
/** A finger trembles in so long a time. */
const STEADY_PX = 24

export function lendShellLog(): void {
  const mark = el('brandBtn')
  const { zelnaYgg } = globalThis as { zelnaYgg?: { openDebug?(): void } }
  if (!mark || !zelnaYgg?.openDebug) return
  adoptStyle('#brandBtn.hold-cue { outline: 2px solid var(--accent); border-radius: var(--r-s) }')
  let timers: ReturnType<typeof setTimeout>[] = []
  let from = { x: 0, y: 0 }
  let opened = false

  const letGo = (): void => {
    timers.forEach((timer) => clearTimeout(timer))
    timers = []
    mark.classList.remove('hold-cue')
  }
  mark.addEventListener('pointerdown', ({ button, clientX: x, clientY: y }) => {
    letGo()
    opened = false
    if (button > 0 || !isNarrow()) return
    from = { x, y }
    timers = [
      setTimeout(() => mark.classList.add('hold-cue'), CUE_MS),
      setTimeout(() => {
        letGo()
        opened = true
        zelnaYgg.openDebug!()
      }, HOLD_MS),
    ]
  })
  mark.addEventListener('pointermove', ({ clientX, clientY }) => {
    if (Math.hypot(clientX - from.x, clientY - from.y) > STEADY_PX) letGo()
  })
  for (const end of ['pointerup', 'pointercancel']) mark.addEventListener(end, letGo)
  // The finger leaves over the mark: that is no press on it.
  mark.addEventListener('click', (event) => {
    if (!opened) return
    opened = false
    event.stopImmediatePropagation()
  }, true)
}

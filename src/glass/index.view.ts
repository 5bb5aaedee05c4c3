/** The door of the decoration. What is behind it comes after the start. */
import { sriImport } from '../base/verified.ts'

type Room = typeof import('./runtime.view.ts')
let room: Room | undefined

const supported = (): boolean =>
  typeof ResizeObserver !== 'undefined' && 'adoptedStyleSheets' in document && CSS.supports('backdrop-filter', 'blur(1px)')

export async function loadGlass(): Promise<void> {
  if (room || !supported()) return
  if (document.body.classList.contains('lowpower')) return whenPowerReturns()
  try {
    room = await sriImport(() => import('./runtime.view.ts'))
    room.initLG2()
  } catch {
    // Without a network there is no decoration: nothing is missing.
  }
}

function whenPowerReturns(): void {
  const watch = new MutationObserver(() => {
    if (document.body.classList.contains('lowpower')) return
    watch.disconnect()
    void loadGlass()
  })
  watch.observe(document.body, { attributeFilter: ['class'] })
}

export const glassState = (): string => room?.lg2State() ?? 'OFF'

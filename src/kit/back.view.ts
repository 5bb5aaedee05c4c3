/**
 * One way back, however a person asks for it: Escape, the system's own button, a swipe, a tap beside a sheet. The topmost
 * layer goes first, so that nothing closes the chat under an open menu. A sheet is closed by its own close control, and
 * whoever waits for its answer learns that there is none.
 */
import { messageOf } from '../base/errors.ts'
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
    console.warn('Zelna: back:', messageOf(error))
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

/** Where keys go on when what had the focus is gone: the browser would begin anew at the top of the page. */

/** The lists and the open chat carry `data-home`; on a phone one of them is there at a time. */
const homes = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('[data-home]')]

/** Nobody has it who was chosen by a person. */
export const isFocusFree = (): boolean => document.activeElement === document.body || !!document.activeElement?.matches('[data-home]')

/** Back to what opened something, if it is still there; else to the list or the open chat. */
export function focusBack(opener?: Element | null): void {
  for (const next of [opener, ...homes()]) {
    if (!(next instanceof HTMLElement) || !next.isConnected || next === document.body) continue
    next.focus({ preventScroll: true })
    if (document.activeElement === next) return
  }
}

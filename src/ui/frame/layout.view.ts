/** Two layouts: up to this width one pane at a time under a bottom bar, above it a rail with the list and the chat side by side. */
const NARROW = matchMedia('(max-width: 760px)')

export const isNarrow = (): boolean => NARROW.matches

/** Calls back whenever the window changes from one layout to the other. */
export function onLayoutChange(listener: () => void): void {
  NARROW.addEventListener('change', listener)
}

/**
 * An installed application on iOS may start below the status bar or end above the home indicator, and still report both as
 * insets inside the page. Padding for them then leaves a dead strip. What the view is short of the screen tells which of
 * the two lies outside.
 */
export interface Insets {
  top: number
  bottom: number
}

const LEAST = 8
const DRIFT = 10

export function reservedStrips(screen: number, view: number, insets: Insets): { top: boolean; bottom: boolean } {
  const missing = screen - view
  const near = (inset: number): boolean => inset > 0 && Math.abs(missing - inset) <= DRIFT
  if (missing < LEAST) return { top: false, bottom: false }
  if (near(insets.top + insets.bottom)) return { top: true, bottom: true }
  if (near(insets.top)) return { top: true, bottom: false }
  return { top: false, bottom: near(insets.bottom) }
}

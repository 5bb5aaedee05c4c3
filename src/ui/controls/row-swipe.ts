/** How far a row follows the finger, and what stays uncovered beside it when the finger leaves. */

/** What is uncovered beside a row: three buttons at its end, one at its beginning. */
export type Side = 'swiped' | 'swipedR' | ''

const BUTTON_PX = 56
const END_PX = 3 * BUTTON_PX
const RUBBER = 0.45

export const restOf = (side: Side): number => (side === 'swiped' ? -END_PX : side === 'swipedR' ? BUTTON_PX : 0)

/** Beyond what there is to uncover it only stretches. */
export function offsetOf(rest: number, dx: number): number {
  const at = rest + dx
  const beyond = at - Math.min(BUTTON_PX, Math.max(-END_PX, at))
  return at - beyond * (1 - RUBBER)
}

/** `cancelled`: the system took the finger away, so less of the way counts. One gesture never leads from side to side. */
export function sideAfter(rest: number, offset: number, cancelled = false): Side {
  const share = cancelled ? 0.25 : 0.4
  if (rest >= 0 && offset > share * BUTTON_PX) return 'swipedR'
  return rest <= 0 && -offset > share * END_PX ? 'swiped' : ''
}

/** Undefined: too early to tell. */
export function isSideways(dx: number, dy: number): boolean | undefined {
  return Math.abs(dx) < 3 && Math.abs(dy) < 3 ? undefined : Math.abs(dx) > Math.abs(dy)
}

/** Whether a finger's way over a sheet puts it away, or only scrolled it. */
const LEAST_PX = 45
/** So close to its end a sheet counts as scrolled there, and so little to scroll as nothing. */
const EDGE_PX = 24

export type Scrolled = Pick<Element, 'scrollTop' | 'scrollHeight' | 'clientHeight'>

export function isFlick(dx: number, dy: number, { scrollTop, scrollHeight, clientHeight }: Scrolled): boolean {
  if (Math.abs(dy) < LEAST_PX || Math.abs(dx) > Math.abs(dy)) return false
  const hidden = scrollHeight - clientHeight
  const ahead = dy < 0 ? hidden - scrollTop : scrollTop
  return hidden < EDGE_PX || ahead < EDGE_PX
}

/** How the open conversation is looked at just now. Nothing of it is kept. */

/** How many of the newest messages an opened chat paints, and how many each step into the past adds. */
export const RENDER_WINDOW = 120
/** A press on a chat waits for no more than these, and the others follow by themselves. */
export const FIRST_WINDOW = 40
/** No bubble is lower, whatever the size of the text. */
const LEAST_BUBBLE_PX = 36

export const view = {
  renderLimit: FIRST_WINDOW,
  /** Messages with this number in the archive, and newer ones, were loaded when the log was last painted. */
  pagedTo: null as number | null,
  /** Seconds that the next text may be looked at; 0: no such limit. */
  armedViewTtl: 0,
}

/** A chat always opens at its newest messages, as many as fill the screen, and nothing armed in another one follows. */
export function resetView(screenPx = Infinity): void {
  Object.assign(view, { renderLimit: Math.min(FIRST_WINDOW, Math.ceil(screenPx / LEAST_BUBBLE_PX)), pagedTo: null, armedViewTtl: 0 })
}

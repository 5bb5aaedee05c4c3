/** How the open conversation is looked at just now. Nothing of it is kept. */

/** How many of the newest messages an opened chat paints, and how many each step into the past adds. */
export const RENDER_WINDOW = 120
/** More than a screen shows: a press on a chat waits for these alone, and the others follow by themselves. */
export const FIRST_WINDOW = 40

export const view = {
  renderLimit: FIRST_WINDOW,
  /** Messages with this number in the archive, and newer ones, were loaded when the log was last painted. */
  pagedTo: null as number | null,
  /** Seconds that the next text may be looked at; 0: no such limit. */
  armedViewTtl: 0,
}

/** A chat always opens at its newest messages, and nothing armed in another one follows. */
export function resetView(): void {
  Object.assign(view, { renderLimit: FIRST_WINDOW, pagedTo: null, armedViewTtl: 0 })
}

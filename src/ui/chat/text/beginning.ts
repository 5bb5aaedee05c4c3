/**
 * How much of a text one bubble shows at once. Its writer alone decides how long it is, and the reader's page has to lay out all that it
 * shows: some dozens of 24,000 short lines each froze a chat for as many seconds.
 */
const UNITS = 2000
const LINES = 60
/** All that a browser begins a new line for. */
const LINE_END = /[\n\v\f\r\u0085\u2028\u2029]/g

/** The text itself if it is short. `times`: as many times as much, for whoever reads on. */
export function beginningOf(text: string, times = 1): string {
  const shown = text.slice(0, UNITS * times)
  let lines = 0
  for (const { index } of shown.matchAll(LINE_END)) if (++lines === LINES * times) return text.slice(0, index)
  if (shown.length === text.length) return text
  // Half a link would lead elsewhere. Some scripts have no spaces, and there no sign may be cut in two.
  const space = Math.max(shown.lastIndexOf(' '), shown.lastIndexOf('\n'))
  return space > shown.length / 2 ? shown.slice(0, space) : shown.replace(/[\ud800-\udbff]$/, '')
}

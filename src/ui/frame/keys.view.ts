/** Arrow keys walk through things that stand in one line. */

/**
 * Up and down go to the neighbour and around the ends, Home and End to the first and last. What is hidden is passed by.
 * Returns the element that has the focus now, or undefined when the key was none of these.
 */
export function walk(event: KeyboardEvent, items: Iterable<HTMLElement>): HTMLElement | undefined {
  const shown = [...items].filter((item) => item.offsetParent)
  const at = shown.indexOf(document.activeElement as HTMLElement)
  const next = event.key === 'ArrowDown' ? shown[(at + 1) % shown.length]
    : event.key === 'ArrowUp' ? shown.at(at <= 0 ? -1 : at - 1)
      : event.key === 'Home' ? shown[0]
        : event.key === 'End' ? shown.at(-1)
          : undefined
  if (!next || event.altKey || event.ctrlKey || event.metaKey) return undefined
  event.preventDefault()
  next.focus()
  return next
}

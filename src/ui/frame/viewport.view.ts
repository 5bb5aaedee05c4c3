/** Keeps the frame on the visible part of the screen, whatever keyboard or toolbar covers the rest. */

/** After somebody went to another screen: the keyboard closes. */
export function refitViewport(): void {
  const focused = document.activeElement
  if (focused instanceof HTMLElement && focused !== document.body) focused.blur()
  scrollTo(0, 0)
}

/**
 * What lies over the page: sheets, menus, and whatever marks itself with `data-covers`. Who wants to put something up or to
 * lead elsewhere asks here first, or it happens behind what a person looks at.
 */
const COVERS = '.modal.show, .menu.floating, [data-covers]'

/** The cover that this lies in, or the pane: on a phone one takes the place of the other. */
export const placeOf = (target: EventTarget | null): Element | null =>
  (target instanceof Element ? target.closest(`${COVERS}, main, aside`) : null)

/** `unless`: a cover that is none to who asks. */
export const isCovered = (unless = ':not(*)'): boolean =>
  [...document.querySelectorAll(COVERS)].some((cover) => !cover.matches(unless) && cover.checkVisibility())

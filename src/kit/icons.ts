/**
 * Every drawing of the interface, on a grid of 24 by 24, stroked in the colour of the text around it. The page carries
 * them once (scripts/page.ts); `icon()` of the screens' door points at them.
 */
export const icons = {
  close: '<path d="M6 6l12 12M18 6L6 18"/>',
  check: '<path d="M5 12.5l4.5 4.5L19 7.5"/>',
  chevron: '<path d="M9.5 6l6 6-6 6"/>',
} as const

export type IconName = keyof typeof icons

/** What kind of screen the client is on. Asked anew each time: windows are resized, and people change their system's mind. */
import { shell } from '../base/shell.ts'

const matches = (query: string): boolean => typeof matchMedia === 'function' && matchMedia(query).matches

const NARROW = '(max-width: 760px)'
let narrow: MediaQueryList | undefined

/** Two layouts: up to this width one pane at a time under a bottom bar, above it a rail with the list and the chat side by side. */
export const isNarrow = (): boolean => matches(NARROW)

/** Calls back whenever the window changes from one layout to the other. */
export function onLayoutChange(listener: () => void): void {
  narrow ??= matchMedia(NARROW)
  narrow.addEventListener('change', listener)
}

/** A field that takes the focus here raises a keyboard over half of the screen. */
export const hasTouch = (): boolean => matches('(pointer: coarse)')

/** Nothing is to move by itself: the system asks for it, or the economy mode is on. */
export const isStill = (): boolean =>
  matches('(prefers-reduced-motion: reduce)') || document.body.classList.contains('lowpower')

export function onIos(): boolean {
  const { userAgent, maxTouchPoints } = navigator
  return /iPhone|iPad|iPod/.test(userAgent) || (userAgent.includes('Macintosh') && maxTouchPoints > 1)
}

/** It runs as an application of its own, without a browser around it. */
export const isInstalled = (): boolean =>
  shell()?.platform === 'android' || !!(navigator as { standalone?: boolean }).standalone
  || ['standalone', 'fullscreen', 'minimal-ui'].some((mode) => matches(`(display-mode: ${mode})`))

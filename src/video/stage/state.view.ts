/** What the viewer's video part remembers, and the parts that it adds to the viewer. */
import { _lb } from '../../viewer/index.view.ts'
import type { VidSource } from '../source.ts'

export interface Parts {
  /** Holds the picture: a finger that drags it away takes all of this along. */
  wrap: HTMLElement
  poster: HTMLImageElement
  centre: HTMLButtonElement
  card: HTMLElement
  bar: HTMLElement
  play: HTMLButtonElement
  current: HTMLElement
  seek: HTMLInputElement
  total: HTMLElement
  mute: HTMLButtonElement
  full?: HTMLButtonElement
}

/** One for each video that is shown, and for each new try: what began for an earlier one finds that it is over. */
export class Load {
  /** Given to the player. */
  url: string | null = null
  /** A picture of it was seen. */
  ok = false
  failed = false
  why = ''
  loading = false
  /** The slider is held. */
  seeking = false
  /** Its still picture was taken, or is not wanted; how often it was black. */
  grabbed = false
  black = 0
  learned = false
  readonly src: VidSource
  readonly parts: Parts

  constructor(src: VidSource, parts: Parts) {
    this.src = src
    this.parts = parts
  }

  get isOver(): boolean {
    return stage.load !== this
  }
}

export const stage = {
  load: null as Load | null,
  parts: null as Parts | null,
}

/** Shown while a video is. */
export const flag = (name: 'vidmode' | 'vready' | 'vplaying' | 'vmsg' | 'vidle', on: boolean): void =>
  void _lb?.root.classList.toggle(name, on)
export const flagged = (name: string): boolean => !!_lb?.root.classList.contains(name)

/** The last thing pressed was a key: a moved focus shows its ring. */
export const input = { byKey: false }
export function watchInput(): void {
  document.addEventListener('keydown', () => void (input.byKey = true), { capture: true })
  document.addEventListener('pointerdown', () => void (input.byKey = false), { capture: true })
}
export const focusOn = (node: HTMLElement): void =>
  node.focus({ preventScroll: true, focusVisible: input.byKey } as FocusOptions)

/**
 * The material that floating surfaces wear. It is decoration: it comes after the start, to whoever wants it, and until then, and
 * everywhere else, a surface looks as its own style says.
 */
export interface GlassOptions {
  /** Few can bend the light at once: the higher ones first. */
  prio: number
  /** Heavier, for surfaces with words to read. */
  strong?: boolean
  /** Lighter, for a button that is an icon alone. */
  clear?: boolean
  /** It comes and goes by a class, `show` unless another is named: what it holds fades, the surface itself does not. */
  fade?: boolean
  show?: string
}

type Attach = (control: HTMLElement, options: GlassOptions) => void

let attach: Attach | undefined
export function plugGlass(runtime: Attach | undefined): void {
  attach = runtime
}

/** Nobody has to take it off again: it goes with its control. */
export const LG2 = { attach: (control: HTMLElement, options: GlassOptions): void => attach?.(control, options) }

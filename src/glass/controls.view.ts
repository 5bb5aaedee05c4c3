/** The controls that wear glass: their layers, their sizes, and which of them bend the light. */
import { make, type GlassOptions } from '../kit/index.view.ts'
import { config, tally } from './config.ts'
import { leaveFilter, takeFilter, type RimFilter } from './filters.view.ts'
import { startLens } from './lens.view.ts'
import { rampIn } from './ramp.view.ts'
import { keyOf, radiusOf, rimOf, type Rim, type Tokens } from './shape.ts'
import { claimSlot } from './slots.ts'

/** What only controls that stand on the page from the start ask for. */
export interface Wear extends GlassOptions {
  /** It gives way under a finger. */
  press?: boolean
  /** What leaves its edge stays cut off. */
  clip?: boolean
  /** It fills itself anew, and would lose its layers with all the rest. */
  guard?: boolean
  /** One lens slides to the current of its buttons. */
  lens?: boolean
}

export interface Control {
  readonly element: HTMLElement
  readonly prio: number
  readonly options: Wear
  readonly box: HTMLElement
  w: number
  h: number
  /** For the diagnosis. */
  rim?: Rim
  /** The size for which its filter was put on. */
  worn: string
  filter: RimFilter | undefined
  /** Whoever waits for a filter looks whether it is still the one that is wanted. */
  request: number
  starved: boolean
  clipped: boolean
  changedAt: number
  timers: ReturnType<typeof setTimeout>[]
  shown: boolean
  appearedAt: number
  rampedAt: number
  endRamp: (() => void) | undefined
  endLens: (() => void) | undefined
}

const MISSING = 'lgr-missing'
const LAYERS = ['frost', 'refr', 'smear', 'deco'] as const

export const controls = new Map<Element, Control>()
const wishes = ['(prefers-reduced-transparency: reduce)', '(forced-colors: active)'].map((query) => matchMedia(query))
export const still = matchMedia('(prefers-reduced-motion: reduce)')

const isPlain = (): boolean => wishes.some(({ matches }) => matches)

/** Once. */
export function watchControls(): void {
  const heed = (): void => {
    document.documentElement.classList.toggle('lg2-plain', isPlain())
    refresh()
  }
  for (const wish of wishes) wish.addEventListener('change', heed)
  heed()
  addEventListener('resize', refresh)
  globalThis.visualViewport?.addEventListener('resize', refresh)
}
/** Frost and rim alone. */
export const gated = (): boolean => !config.refraction || document.body.classList.contains('lowpower') || isPlain()

const sizes = new ResizeObserver((entries) => {
  for (const { target, borderBoxSize: [box] } of entries) {
    const control = controls.get(target)
    if (control) resized(control, Math.round(box!.inlineSize), Math.round(box!.blockSize))
  }
})
const shows = new MutationObserver((changes) => {
  for (const { target } of changes) {
    const control = controls.get(target as Element)
    if (!control || isShown(control) === control.shown) continue
    control.shown = !control.shown
    if (!control.shown) continue
    control.appearedAt = performance.now()
    if (control.filter?.node && control.worn && !control.endRamp && mayRamp(control)) ramp(control)
  }
})
/** Runs before the next painting: nobody sees a control without its layers. */
const guards = new MutationObserver((changes) => {
  for (const element of new Set(changes.map(({ target }) => target))) {
    const control = controls.get(element as Element)
    if (control && control.box.parentElement !== element) control.element.prepend(control.box)
  }
})
const isShown = ({ element, options }: Control): boolean => element.classList.contains(options.show ?? 'show')

export function attach(element: HTMLElement, options: Wear): void {
  if (controls.has(element)) return
  sweep()
  const box = make('span', 'lgx')
  box.setAttribute('aria-hidden', 'true')
  for (const name of LAYERS) box.append(make('span', `lg2-l lg2-${name}`))
  element.prepend(box)
  for (const name of classesOf(options)) element.classList.add(name)
  const control: Control = {
    element, options, prio: options.prio, box, w: 0, h: 0, worn: '', filter: undefined, request: 0,
    starved: false, clipped: false, changedAt: 0, timers: [], shown: false, appearedAt: -Infinity, rampedAt: -Infinity, endRamp: undefined, endLens: undefined,
  }
  control.shown = !!options.fade && isShown(control)
  controls.set(element, control)
  sizes.observe(element, { box: 'border-box' })
  if (options.fade) shows.observe(element, { attributeFilter: ['class'] })
  if (options.guard) guards.observe(element, { childList: true })
  if (options.lens) control.endLens = startLens(element)
}

const LOOKS = ['strong', 'clear', 'press', 'fade', 'clip'] as const
const classesOf = (options: Wear): string[] => ['lg2', ...LOOKS.filter((look) => options[look]).map((look) => `lg2-${look}`)]

const tokensOf = ({ strong, clear }: Wear): Tokens =>
  strong ? { ...config, hmax: 16, ak: 0.9 } : clear ? { ...config, hk: 0.3 } : config

export function detach(element: Element): void {
  const control = controls.get(element)
  if (!control) return
  controls.delete(element)
  sizes.unobserve(element)
  control.timers.forEach(clearTimeout)
  straighten(control)
  control.endLens?.()
  control.box.remove()
  element.classList.remove(...classesOf(control.options), 'lg2-long')
}

export const detachAll = (): void => [...controls.keys()].forEach(detach)

/** Whatever left the page. */
function sweep(): void {
  for (const element of [...controls.keys()]) if (!element.isConnected) detach(element)
}

/** Runs between layout and painting: to read a style or a place here would cost the whole page a second layout. */
function resized(control: Control, w: number, h: number): void {
  control.timers.forEach(clearTimeout)
  control.timers = []
  if (!control.element.isConnected) return detach(control.element)
  const time = performance.now()
  const moving = control.w > 0 && w > 0 && (w !== control.w || h !== control.h) && time - control.changedAt < config.settleMs
  if (!control.w && w && (control.options.fade || control.prio >= config.preemptMin)) control.appearedAt = time
  Object.assign(control, { w: h && w, h: w && h, changedAt: time })
  if (!control.w) return bend(control)
  if (moving) straighten(control)
  const again = (): void => {
    if (controls.get(control.element) === control) bend(control)
  }
  control.timers = moving ? [setTimeout(again, config.settleMs)] : [setTimeout(again), setTimeout(again, config.recheckMs)]
}

/** Gives a control the filter of its rim, if it has one to show and there is room among the few. */
function bend(control: Control): void {
  const { element, box, w, h, options } = control
  // The layers of a long menu would scroll away with its words: it keeps its plain look.
  element.classList.toggle('lg2-long', !!options.strong && w > 0 && element.scrollHeight > element.clientHeight + 1)
  // Where the style shows no layers there is nothing to bend.
  if (!w || gated() || !box.getClientRects().length) {
    control.starved = false
    return straighten(control)
  }
  const radius = radiusOf(getComputedStyle(element).borderTopLeftRadius, w, h)
  const rim = control.rim = rimOf(w, h, radius, tokensOf(options))
  box.style.setProperty('--lg2-h', `${rim.H}px`)
  control.clipped = !inSight(element)
  if (!rim.A || control.clipped) {
    control.starved = false
    return straighten(control)
  }
  if (control.filter?.key === keyOf(rim)) return
  const slot = control.filter ? true : claimSlot([...controls.values()].filter(({ filter }) => filter), control.prio)
  control.starved = !slot
  if (!slot) return
  if (slot !== true) {
    straighten(slot, false)
    slot.starved = true
  }
  const before = control.filter
  const filter = control.filter = takeFilter(rim)
  if (before) leaveFilter(before)
  const request = ++control.request
  const size = `${w}x${h}`
  if (filter.node) {
    if (mayRamp(control)) ramp(control)
    else wear(control, filter.node.id)
    return
  }
  // A filter of another size would bend the wrong band.
  if (control.worn !== size) takeOff(control)
  void filter.ready.then((ready) => ready && requestAnimationFrame(() => {
    if (control.request === request && controls.get(element) === control) wear(control, filter.node!.id)
  }))
}

function wear(control: Control, id: string): void {
  control.box.style.setProperty('--lgr', `url(#${config.missingRef ? MISSING : id})`)
  control.worn = `${control.w}x${control.h}`
}

function takeOff(control: Control): void {
  control.endRamp?.()
  control.endRamp = undefined
  control.box.style.removeProperty('--lgr')
  control.worn = ''
}

/** `share`: what becomes free goes to whoever was left without. */
export function straighten(control: Control, share = true): void {
  const { filter } = control
  control.filter = undefined
  control.request++
  takeOff(control)
  if (!filter) return
  leaveFilter(filter)
  if (share && [...controls.values()].some(({ starved }) => starved)) refresh()
}

const mayRamp = ({ appearedAt, rampedAt }: Control): boolean =>
  appearedAt > rampedAt && performance.now() - appearedAt < config.inWin && !still.matches

function ramp(control: Control): void {
  const filter = control.filter!
  control.endRamp?.()
  control.rampedAt = control.appearedAt
  control.endRamp = rampIn(filter, (id) => wear(control, id), () => {
    control.endRamp = undefined
    if (control.filter === filter) wear(control, filter.node!.id)
  })
}

/** Some of it lies within the window and within whatever cuts it off. */
function inSight(element: HTMLElement): boolean {
  let [left, top, right, bottom] = [0, 0, innerWidth, innerHeight]
  const cut = (box: DOMRect): void => {
    left = Math.max(left, box.left)
    top = Math.max(top, box.top)
    right = Math.min(right, box.right)
    bottom = Math.min(bottom, box.bottom)
  }
  for (let above = element.parentElement; above && above !== document.body; above = above.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(above)
    if (overflowX !== 'visible' || overflowY !== 'visible') cut(above.getBoundingClientRect())
  }
  cut(element.getBoundingClientRect())
  return left < right && top < bottom
}

let frame = 0
/** At most once a frame; the most important first. */
export function refresh(): void {
  frame ||= requestAnimationFrame(() => {
    frame = 0
    tally.refreshes++
    sweep()
    for (const control of [...controls.values()].sort((a, b) => b.prio - a.prio)) bend(control)
  })
}

let reveal: ReturnType<typeof setTimeout> | undefined
/** Another list, or its search pulled out: what was cut off slides into view without a change of its size. */
export function revealed(): void {
  if (![...controls.values()].some(({ clipped }) => clipped)) return
  clearTimeout(reveal)
  reveal = setTimeout(refresh, config.revealMs)
}

export function figures(): { layers: number; refracting: number } {
  return { layers: controls.size, refracting: [...controls.values()].filter(({ worn }) => worn).length }
}

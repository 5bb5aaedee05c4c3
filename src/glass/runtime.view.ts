/**
 * Glass for what floats over the page: its layers bend, blur and light what lies behind. Only what opens and closes wears it.
 * The bars and the composer stand on a ground of their own, where there is nothing to see through, and scrolling stays free.
 */
import { device } from '../base/device.ts'
import { el, isNarrow, onLayoutChange, plugGlass, type GlassOptions } from '../kit/index.view.ts'
import { config } from './config.ts'
import { attach, detachAll, figures, refresh, watchControls } from './controls.view.ts'
import { filters, trim } from './filters.view.ts'
import css from './glass.css?inline'
import { startLens } from './lens.view.ts'
import { maps } from './maps.view.ts'

/** What stands on the page from the start. The rest puts its glass on when it opens. */
const LG2_STATIC: readonly (readonly [id: string, options: GlassOptions])[] = [
  ['ttlDial', { prio: 100, strong: true, fade: true }],
  ['presenceMenu', { prio: 95, strong: true }],
  ['jtl', { prio: 55, clear: true, fade: true, show: 'on' }],
]
const OFF = 'no-lg2'

let endLens: (() => void) | undefined

export function initLG2(): void {
  const root = document.documentElement
  root.classList.toggle(OFF, !device.isOn('zelna_lg2'))
  root.classList.toggle('no-lg2-smear', !device.isOn('zelna_lg2_smear'))
  const styles = new CSSStyleSheet()
  styles.replaceSync(css)
  document.adoptedStyleSheets.push(styles)

  config.refraction = device.isOn('zelna_lg2_refr')
  watchControls()
  let low = document.body.classList.contains('lowpower')
  const heed = (): void => {
    const now = document.body.classList.contains('lowpower')
    if (now !== low) refresh()
    low = now
  }
  new MutationObserver(heed).observe(document.body, { attributeFilter: ['class'] })
  let on = false
  const heedSwitch = (): void => {
    const wanted = !root.classList.contains(OFF)
    if (wanted === on) return
    on = wanted
    root.classList.toggle('lg2on', on)
    plugGlass(on ? attach : undefined)
    if (on) dress()
    else undress()
  }
  new MutationObserver(heedSwitch).observe(root, { attributeFilter: ['class'] })
  onLayoutChange(() => on && dress())
  heedSwitch()
}

function dress(): void {
  for (const [id, options] of LG2_STATIC) {
    const control = el(id)
    if (control) attach(control, options)
  }
  endLens?.()
  const bar = isNarrow() ? el('bottomNav') : null
  endLens = bar ? startLens(bar) : undefined
}

function undress(): void {
  detachAll()
  trim(0)
  endLens?.()
  endLens = undefined
}

/** For the diagnosis. */
export const lg2State = (): string => {
  const { layers, refracting } = figures()
  return `lgx ${layers} · refr ${refracting} · filters ${filters.size} · maps ${maps.size}`
}

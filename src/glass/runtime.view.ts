/**
 * Glass for what floats over lists, messages and the page: its layers bend, blur and light what lies behind. Until it comes, and
 * wherever it is not wanted, each control has a surface of its own by plain style.
 */
import { device } from '../base/device.ts'
import { isNarrow, onLayoutChange, plugGlass } from '../kit/index.view.ts'
import { config } from './config.ts'
import { attach, detach, detachAll, figures, refresh, revealed, watchControls, type Wear } from './controls.view.ts'
import { filters, trim } from './filters.view.ts'
import css from './glass.css?inline'
import { maps } from './maps.view.ts'

const round = { prio: 10, clear: true, press: true }
/** What stands on the page from the start, as far as a page has it. The rest puts its glass on when it opens. */
const LG2_STATIC: readonly (readonly [selector: string, width: 'every' | 'phone' | 'desktop', options: Wear])[] = [
  ['#bottomNav', 'phone', { prio: 80, lens: true }],
  ['#cpill', 'every', { prio: 70 }],
  ['#recBar', 'every', { prio: 70 }],
  ['#ttlDial', 'every', { prio: 100, strong: true, fade: true }],
  ['#presenceMenu', 'every', { prio: 95, strong: true }],
  ['#railMenu', 'desktop', { prio: 95, strong: true }],
  ['#chBack', 'phone', { prio: 60, clear: true, press: true }],
  ['#chContact', 'phone', { prio: 60 }],
  ['.chtools', 'phone', { prio: 60, clear: true }],
  ['#jtl', 'every', { prio: 55, fade: true, show: 'on' }],
  ['#chBanner', 'phone', { prio: 50, guard: true }],
  ['#miniPlay', 'phone', { prio: 50, fade: true, clip: true }],
  ['#callMini', 'every', { prio: 40 }],
  ['#lTitleAdd', 'phone', round],
  ['#lTitleBack', 'phone', round],
  ['#btnAdd', 'phone', round],
  ['#setBack', 'phone', round],
  ['#setHome', 'phone', round],
]
const OFF = 'no-lg2'

export function initLG2(): void {
  const root = document.documentElement
  root.classList.toggle('no-lg2-smear', !device.isOn('zelna_lg2_smear'))
  const styles = new CSSStyleSheet()
  styles.replaceSync(css)
  document.adoptedStyleSheets.push(styles)

  config.refraction = device.isOn('zelna_lg2_refr')
  watchControls()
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
  let low = document.body.classList.contains('lowpower')
  const heed = (): void => {
    heedSwitch()
    const now = document.body.classList.contains('lowpower')
    if (now !== low) refresh()
    else revealed()
    low = now
  }
  const marks = new MutationObserver(heed)
  marks.observe(document.body, { attributeFilter: ['class'] })
  marks.observe(root, { attributeFilter: ['class', 'data-navtab'] })
  onLayoutChange(() => on && dress())
  heedSwitch()
}

function dress(): void {
  const here = isNarrow() ? 'phone' : 'desktop'
  for (const [selector, width, options] of LG2_STATIC) {
    for (const control of document.querySelectorAll<HTMLElement>(selector)) {
      if (width === 'every' || width === here) attach(control, options)
      else detach(control)
    }
  }
}

function undress(): void {
  detachAll()
  trim(0)
}

/** For the diagnosis. */
export const lg2State = (): string => {
  const { layers, refracting } = figures()
  return `lgx ${layers} · refr ${refracting} · filters ${filters.size} · maps ${maps.size}`
}

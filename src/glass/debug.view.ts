/** The glass of floating controls: what each wears, what would blank it, and what happens with other limits. */
import { isNarrow } from '../kit/index.view.ts'
import { config, tally } from './config.ts'
import { controls, gated, refresh, still, straighten } from './controls.view.ts'
import { filters } from './filters.view.ts'
import { maps, queue, took } from './maps.view.ts'
// As a whole, or the build cuts this late file in two, and every page names one more.
import './runtime.view.ts'

const nameOf = (element: Element): string => element.id || element.classList[0] || element.tagName.toLowerCase()

async function frames(count: number): Promise<void> {
  for (let at = 0; at < count; at++) await new Promise(requestAnimationFrame)
}

/** All that is wanted is drawn and worn. */
async function ready(): Promise<void> {
  // anew has refresh ask for its frame first, so bend has run and taken its filters by the time
  // these two are over. Read earlier, the list below would still be the old one.
  await frames(2)
  await Promise.all([...filters.values()].map((filter) => filter.ready))
  // bend puts a new filter on one frame after its ready has resolved; three frames leave room for
  // that.
  await frames(3)
}

/** Whatever makes an element the ground of its own: layers above it see nothing of what lies behind. */
function blanks(element: Element): string[] {
  // The style as it stands now: a fade caught halfway is reported with its opacity of the moment.
  const { opacity, filter, backdropFilter, maskImage, clipPath, mixBlendMode, willChange } = getComputedStyle(element)
  return [
    opacity === '1' ? '' : `opacity ${opacity}`, filter === 'none' ? '' : 'filter', backdropFilter === 'none' ? '' : 'backdrop-filter',
    maskImage === 'none' ? '' : 'mask', clipPath === 'none' ? '' : 'clip-path', mixBlendMode === 'normal' ? '' : mixBlendMode,
    /opacity|filter/.test(willChange) && !element.matches('.lightbox') ? `will-change ${willChange}` : '',
  ].filter(Boolean)
}

export const open = {
  lg2State() {
    const root = document.documentElement.classList
    const worn = [...controls.values()]
    // A sorted copy, since took has to keep its own order for last and recent. With an even count
    // p50 is the upper of the two middle values, index 2 of 4; with no times it is 0.
    const times = took.toSorted((a, b) => a - b)
    const lens = document.querySelector<HTMLElement>('.lg2-lens')
    // live can exceed layers: an element that left the page keeps its entry until the next sweep.
    // An r of -1 means that bend has not measured a rim yet; afterwards the last rim stays, even
    // when nothing is worn.
    return {
      enabled: root.contains('lg2on'), killed: root.contains('no-lg2'), gated: gated(), refraction: config.refraction,
      layers: document.querySelectorAll('.lgx').length, live: worn.length, refracting: worn.filter(({ worn: size }) => size).length,
      starved: worn.filter(({ starved }) => starved).length, filters: filters.size, filterNodes: document.querySelectorAll('filter[id^=lgr-]').length,
      maps: maps.size, pendingMaps: queue.filter(({ dropped }) => !dropped).length, mapBuilds: tally.builds,
      mapMs: { last: took.at(-1) ?? 0, p50: times[times.length >> 1] ?? 0, max: times.at(-1) ?? 0, recent: took.slice(-8) },
      refreshes: tally.refreshes, evicted: tally.evicted, cancelled: tally.cancelled, anims: worn.filter(({ endRamp }) => endRamp).length,
      ramps: tally.ramps, reducedMotion: still.matches,
      lens: lens && isNarrow() ? { x: lens.style.getPropertyValue('--lens-x'), w: lens.style.getPropertyValue('--lens-w') } : null,
      controls: worn.map(({ element, prio, w, h, rim, options, filter, box, starved, endRamp }) => ({
        id: nameOf(element), prio, w, h, r: rim?.r ?? -1, H: rim?.H ?? 0, A: rim?.A ?? 0,
        tier: options.strong ? 'thick' : options.clear ? 'clear' : 'regular', key: filter?.key ?? null,
        lgr: box.style.getPropertyValue('--lgr') || null, starved, anim: !!endRamp,
      })),
    }
  },
  lg2Audit() {
    const found: { control: string; at: string; hit: string[] }[] = []
    for (const { element, w, clipped } of controls.values()) {
      if (!w || clipped) continue
      // Goes up to the root, so one ancestor that blanks is reported again for each control below
      // it.
      for (let at: Element | null = element; at; at = at.parentElement) {
        const hit = blanks(at)
        if (hit.length) found.push({ control: nameOf(element), at: at === element ? 'self' : nameOf(at), hit })
      }
    }
    return found
  },
  lg2Ready: ready,
}

/** Everything is put on anew. */
function anew(): Promise<void> {
  // straighten also clears the filter: with it still set, bend would find the same key and return
  // before wear reads missingRef again. Nothing is shared out here, as the refresh below goes
  // through the controls anyway.
  for (const control of controls.values()) {
    straighten(control, false)
    control.starved = false
  }
  refresh()
  return ready()
}

export const driven = {
  lg2FailSafe(on: boolean): Promise<void> {
    config.missingRef = !!on
    return anew()
  },
  lg2Test(wanted: Partial<typeof config> = {}): Promise<void> {
    // What is not named keeps its value, and a change lasts until another call replaces it. A
    // smaller cap is felt when takeFilter next makes a new filter.
    Object.assign(config, wanted)
    return anew()
  },
}

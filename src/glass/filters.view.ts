/** A displacement filter for each rim. What is not worn any more is kept for a while: menus come back in the same sizes. */
import { config, tally } from './config.ts'
import { leaveMap, takeMap, type RimMap } from './maps.view.ts'
import { keyOf, type Rim } from './shape.ts'

/**
 * users counts the calls of takeFilter not yet matched by leaveFilter. node is there once the map
 * has come and ready gives true; without users a drawn filter stays for reuse until trim needs its
 * place.
 */
export interface RimFilter {
  key: string
  rim: Rim
  map: RimMap
  node?: SVGFilterElement
  users: number
  dropped: boolean
  ready: Promise<boolean>
}

const SVG = 'http://www.w3.org/2000/svg'

/** The least recently asked for comes first. */
export const filters = new Map<string, RimFilter>()
let definitions: SVGElement | undefined

export function takeFilter(rim: Rim): RimFilter {
  const key = keyOf(rim)
  const known = filters.get(key)
  if (known) {
    // A Map keeps the place of a key that is merely set again. Taken out first, it moves to the
    // end, and trim starts at the front.
    filters.delete(key)
    filters.set(key, known)
    known.users++
    return known
  }
  const map = takeMap(rim)
  const made: RimFilter = { key, rim, map, users: 1, dropped: false, ready: Promise.resolve(false) }
  made.ready = map.ready.then((ready) => {
    // The map may come after the filter was dropped: a node made then would stay in the page, as
    // drop has already run.
    if (!ready || made.dropped) return false
    made.node = define(`lgr-${key}`, rim, map.url!)
    return true
  })
  filters.set(key, made)
  trim(config.cap)
  return made
}

export function leaveFilter(filter: RimFilter): void {
  // One that nobody waited for, such as a size in the middle of a movement, is not worth drawing.
  if (--filter.users <= 0 && !filter.node) drop(filter)
}

export function trim(kept: number): void {
  // With 33 filters and a cap of 32, the oldest without a user goes. Those in use stay, so the
  // number can remain above the cap.
  for (const filter of filters.values()) {
    if (filters.size <= kept) return
    if (filter.users <= 0) drop(filter)
  }
}

function drop(filter: RimFilter): void {
  tally.evicted++
  filter.dropped = true
  filters.delete(filter.key)
  filter.node?.remove()
  leaveMap(filter.map)
}

/**
 * A channel moves a point by scale times its distance from 0.5, so twice A reaches A px either
 * way: a byte of 219 with A = 12 gives (219 / 255 - 0.5) * 24, about 8.6 px. sRGB keeps the bytes
 * as drawn; read as linear light, the neutral 128 would become about 0.22 and shift the whole
 * centre.
 */
export function define(id: string, { w, h, A }: Rim, url: string, scale = 2 * A): SVGFilterElement {
  const filter = svg('filter', {
    id, x: 0, y: 0, width: w, height: h, filterUnits: 'userSpaceOnUse', primitiveUnits: 'userSpaceOnUse', 'color-interpolation-filters': 'sRGB',
  })
  filter.append(
    svg('feImage', { x: 0, y: 0, width: w, height: h, preserveAspectRatio: 'none', href: url, result: 'm' }),
    svg('feDisplacementMap', { in: 'SourceGraphic', in2: 'm', scale, xChannelSelector: 'R', yChannelSelector: 'G' }),
  )
  if (!definitions) {
    const sheet = svg('svg', { width: 0, height: 0, 'aria-hidden': 'true', style: 'position:fixed;top:0;left:0' })
    definitions = svg('defs', {})
    sheet.append(definitions)
    document.body.append(sheet)
  }
  definitions.append(filter)
  return filter as SVGFilterElement
}

/**
 * createElement would make HTML elements of these names, which do not work as filters.
 */
function svg(name: string, attributes: Record<string, string | number>): SVGElement {
  const made = document.createElementNS(SVG, name)
  for (const [key, value] of Object.entries(attributes)) made.setAttribute(key, String(value))
  return made
}

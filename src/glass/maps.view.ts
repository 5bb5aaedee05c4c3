/** Maps become pictures one at a time, while the page has nothing else to do. */
import { tally } from './config.ts'
import { drawMap } from './map.ts'
import { bucketOf, keyOf, type Rim } from './shape.ts'

export interface RimMap {
  key: string
  rim: Rim
  url?: string
  /** Filters that are made of it. */
  users: number
  dropped: boolean
  queuedAt: number
  /** False when there is none to be had. */
  ready: Promise<boolean>
  settle(ready: boolean): void
}

/** A page that is never idle gets its maps all the same. */
const LATEST_MS = 1500
const IDLE_WITHIN_MS = 300
const WITHOUT_IDLE_MS = 50

export const maps = new Map<string, RimMap>()
export const queue: RimMap[] = []
/** Milliseconds of the last ones. */
export const took: number[] = []
const NOTED = 64
let waiting = false
/** One for all, in the memory of the processor: from the graphics card it would have to be fetched back. */
let surface: HTMLCanvasElement | undefined

export function takeMap(exact: Rim): RimMap {
  const rim = bucketOf(exact)
  const key = keyOf(rim)
  let map = maps.get(key)
  if (!map) {
    let settle!: RimMap['settle']
    const ready = new Promise<boolean>((done) => { settle = done })
    map = { key, rim, users: 0, dropped: false, queuedAt: performance.now(), ready, settle }
    maps.set(key, map)
    queue.push(map)
    schedule()
  }
  map.users++
  return map
}

export function leaveMap(map: RimMap): void {
  if (--map.users > 0) return
  if (!map.url) tally.cancelled++
  map.dropped = true
  maps.delete(map.key)
  if (map.url) URL.revokeObjectURL(map.url)
  map.settle(false)
}

function schedule(): void {
  if (waiting) return
  waiting = true
  if ('requestIdleCallback' in globalThis) requestIdleCallback(build, { timeout: IDLE_WITHIN_MS })
  else setTimeout(build, WITHOUT_IDLE_MS)
}

function build(idle?: IdleDeadline): void {
  waiting = false
  while (queue[0]?.dropped) queue.shift()
  const next = queue[0]
  if (!next) return
  const neededMs = took.length ? Math.min(45, Math.max(10, 1.2 * Math.max(...took.slice(-4)))) : 10
  if (idle && idle.timeRemaining() < neededMs && performance.now() - next.queuedAt < LATEST_MS) return schedule()
  queue.shift()
  const started = performance.now()
  draw(next)
  took.push(performance.now() - started)
  tally.builds++
  if (took.length > NOTED) took.shift()
  if (queue.length) schedule()
}

function draw(map: RimMap): void {
  const { w, h } = map.rim
  surface ??= document.createElement('canvas')
  surface.width = w
  surface.height = h
  const pen = surface.getContext('2d', { willReadFrequently: true })
  pen?.putImageData(new ImageData(drawMap(map.rim), w, h), 0, 0)
  surface.toBlob(async (png) => {
    if (!png || map.dropped) return map.settle(false)
    map.url = URL.createObjectURL(png)
    const picture = new Image()
    picture.src = map.url
    // One that cannot be decoded ahead is decoded when it is needed.
    await picture.decode().catch(() => {})
    map.settle(!map.dropped)
  })
}

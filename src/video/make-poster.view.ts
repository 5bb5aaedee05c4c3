/** A received video gets a still picture once somebody looks at its tile: one after another, and never beside one that plays. */
import { sleep } from '../base/time.ts'
import { vidProbeUrl } from '../media/index.view.ts'
import { autoLoadMedia } from '../net/index.ts'
import { lightboxOpen } from '../viewer/index.view.ts'
import { VID_ACTED } from './acted.ts'
import { tileChanged } from './changes.ts'
import { sources } from './gallery.view.ts'
import { vidPosterPut, vidPosterSync, vidPosterUrl } from './posters.ts'
import { heldSlot, vidSlot, vidSlotFree } from './slot.ts'
import type { VidSource } from './source.ts'
import { vidState } from './state.ts'

const VID_POSTER_MAX = 32 * 2 ** 20
const PROBE_MS = 6000
const PAUSE_MS = 50

export const VID_PQ = { q: [] as VidSource[], busy: false }

/** A stranger's bytes meet no decoder unasked. */
const vidPosterCan = (src: VidSource): boolean =>
  !src.ttl() && src.size() <= VID_POSTER_MAX && (src.mine || VID_ACTED.has(src.key) || (autoLoadMedia() && src.trusted()))

export function vidPosterMaybe(src: VidSource): void {
  const fid = src.fid()
  if (!fid || !vidPosterCan(src) || vidState(src) === 'noplay' || vidPosterSync(fid) || VID_PQ.q.includes(src)) return
  VID_PQ.q.push(src)
  void vidPqPump()
}

async function vidPqPump(): Promise<void> {
  if (VID_PQ.busy) return
  VID_PQ.busy = true
  for (let src = VID_PQ.q.shift(); src; src = VID_PQ.q.shift()) {
    await make(src).catch(() => {})
    await sleep(PAUSE_MS)
  }
  VID_PQ.busy = false
}

async function make(src: VidSource): Promise<void> {
  const fid = src.fid()
  if (!fid || (await vidPosterUrl(fid)) || document.hidden || lightboxOpen()) return
  const slot = await vidSlot(src)
  if (slot?.type && !lightboxOpen()) {
    const info = { w: src.w(), h: src.h(), dur: src.dur(), rot: 0 }
    const found = await vidProbeUrl(slot.url, info, PROBE_MS)
    if (found.jpeg && src.fid() === fid) await vidPosterPut(fid, found.jpeg, src.isThere)
    src.learn(found)
    tileChanged.emit(src.key)
  }
  if (!lightboxOpen() && heldSlot(src)) vidSlotFree()
}

let VID_IO: IntersectionObserver | undefined
/** Tiles whose turn comes when they are seen. */
export const awaited = new Set<Element>()

/** Once half of it is on the screen. */
export function vidPosterObserve(tile: Element): void {
  VID_IO ??= new IntersectionObserver((seen, observer) => {
    for (const { target, intersectionRatio } of seen) {
      // One that left the page is seen no more either.
      if (target.isConnected && intersectionRatio < 0.5) continue
      observer.unobserve(target)
      awaited.delete(target)
      const src = sources.get(target)
      if (src && target.isConnected) vidPosterMaybe(src)
    }
  }, { threshold: 0.5 })
  VID_IO.observe(tile)
  awaited.add(tile)
}

export function forgetPosterJobs(): void {
  VID_PQ.q = []
  VID_IO?.disconnect()
  VID_IO = undefined
  awaited.clear()
}

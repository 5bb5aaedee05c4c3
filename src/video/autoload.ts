/** Videos that come without a press: only where the person asked for that, one after another, and not without end. */
import { HOUR_MS, now } from '../base/time.ts'
import { autoLoadMedia } from '../net/index.ts'
import { amSecondary } from '../vault/index.ts'
import { tileChanged } from './changes.ts'
import type { VidSource } from './source.ts'

const MIB = 2 ** 20
const VID_AUTO_BUDGET = 100 * MIB
const VID_AUTO_PER_HOUR = 3
const VID_AUTO_MAX = 20 * MIB
const VID_AUTO_CELL = 10 * MIB

export const VID_AUTO = { q: [] as VidSource[], busy: null as VidSource | null, bytes: 0, per: new Map<string, number[]>() }
export const VID_TRIED = new Set<string>()
/** Taken out of the line by hand. */
const VID_AUTO_OFF = new Set<string>()

interface Connection {
  saveData?: boolean
  type?: string
  effectiveType?: string
}

/** The largest that comes by itself on this connection; 0 is none. */
export function vidAutoCap(connection = (globalThis.navigator as { connection?: Connection } | undefined)?.connection): number {
  if (connection?.saveData) return 0
  const isSlow = connection?.type === 'cellular' || ['slow-2g', '2g', '3g'].includes(connection?.effectiveType ?? '')
  return isSlow ? VID_AUTO_CELL : VID_AUTO_MAX
}

/** Enough came for now: in all, or from one who writes to many. */
export function vidAutoLimit(src: VidSource): boolean {
  if (VID_AUTO.bytes + src.size() > VID_AUTO_BUDGET) return true
  return src.many && recent(src.from).length >= VID_AUTO_PER_HOUR
}
export const recent = (from: string): number[] => (VID_AUTO.per.get(from) ?? []).filter((at) => now() - at < HOUR_MS)

const isOn = (): boolean => autoLoadMedia() && !amSecondary()

export function vidAutoOk(src: VidSource): boolean {
  return isOn() && src.state().kind === 'offered' && !VID_AUTO_OFF.has(src.key) && src.trusted() && src.size() <= vidAutoCap() && !vidAutoLimit(src)
}

export const vidAutoWaiting = (src: VidSource): boolean =>
  autoLoadMedia() && !VID_AUTO_OFF.has(src.key) && [VID_AUTO.busy, ...VID_AUTO.q].some((one) => one?.key === src.key)

/** Why it waits for a press although videos come by themselves; nothing where that needs no word. */
export function heldBack(src: VidSource): 'size' | 'enough' | undefined {
  if (!isOn() || !src.trusted() || VID_AUTO_OFF.has(src.key) || !vidAutoCap()) return undefined
  if (src.size() > vidAutoCap()) return 'size'
  return vidAutoLimit(src) ? 'enough' : undefined
}

/** One of a group starts from its tile alone, or all members would come at the same moment. */
export function vidAutoKickSrc(src: VidSource, why: 'rx' | 'render'): boolean {
  if ((why === 'rx' && src.many) || VID_TRIED.has(src.key) || !vidAutoOk(src)) return false
  VID_TRIED.add(src.key)
  VID_AUTO.q.push(src)
  void vidAutoPump()
  return true
}

async function vidAutoPump(): Promise<void> {
  if (VID_AUTO.busy) return
  const src = VID_AUTO.q.shift()
  if (!src) return
  VID_AUTO.busy = src
  if (vidAutoOk(src)) {
    VID_AUTO.bytes += src.size()
    if (src.many) VID_AUTO.per.set(src.from, [...recent(src.from), now()])
    const came = await src.fetch(true).catch(() => false)
    if (!came) VID_AUTO.bytes = Math.max(0, VID_AUTO.bytes - src.size())
  } else if (vidAutoLimit(src)) {
    // A later look at it may find room again.
    VID_TRIED.delete(src.key)
  }
  VID_AUTO.busy = null
  tileChanged.emit(src.key)
  void vidAutoPump()
}

/** The person doesn't want it now. */
export function leaveOut(src: VidSource): void {
  VID_AUTO_OFF.add(src.key)
  VID_AUTO.q = VID_AUTO.q.filter(({ key }) => key !== src.key)
  tileChanged.emit(src.key)
}

export function forgetAutoload(): void {
  Object.assign(VID_AUTO, { q: [], bytes: 0 })
  VID_AUTO.per.clear()
  VID_TRIED.clear()
  VID_AUTO_OFF.clear()
}

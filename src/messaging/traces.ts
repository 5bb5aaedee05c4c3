/** What a driven browser remembers of its frames, for whoever looks inside. Nobody else remembers any of it. */
import { hex } from '../base/bytes.ts'
import { driven } from '../base/driven.ts'
import { orders } from '../base/faults.ts'
import { now } from '../base/time.ts'
import type { Hex, OutFrame, PeerKey, SpoolEntry } from '../state/types.ts'
import { writeTickets } from '../vault/index.ts'

const LAST = 8
const TIMELINE = 4096

export const traces = {
  /** Initials as they came. */
  initials: [] as Hex[],
  hybrid: 0,
  classical: 0,
  /** Sealed without the peer's post-quantum key. */
  classicalSeals: [] as { k: Hex; b: number; n: number; at: number; by: string }[],
  /** The first byte of what a waiting frame says. */
  markers: new WeakMap<OutFrame, number>(),
  /** Keys that a phone can no longer be rung with. */
  bellsLost: 0,
  /** Which write of the record proves that a deposit left, and an envelope was opened, only after it was saved. */
  timeline: [] as object[],
}
const firstWrites = new WeakMap<object, number>()

function keep<T>(list: T[], one: T, most = LAST): void {
  list.push(one)
  if (list.length > most) list.shift()
}

export function noteInitial(envelope: Uint8Array): void {
  if (driven) keep(traces.initials, hex(envelope))
}

export function noteSeal(key: PeerKey, frame: OutFrame, payload: Uint8Array, isHybrid: boolean): void {
  if (!driven) return
  const marker = payload[3] ?? 0
  traces.markers.set(frame, marker)
  firstWrites.set(frame, writeTickets().seq + 1)
  if (isHybrid) traces.hybrid++
  else {
    traces.classical++
    const by = (new Error().stack ?? '').split('\n').slice(2, 6).map((line) => /at (?:async )?([\w.]+)/.exec(line)?.[1] ?? '?').join('<')
    keep(traces.classicalSeals, { k: key.slice(0, 8), b: marker, n: payload.length, at: now(), by })
  }
}

export function noteSpooled(entry: SpoolEntry): void {
  if (driven) firstWrites.set(entry, writeTickets().seq + 1)
}

/** `rot`: a frame that relays have taken. `rx`: an envelope about to be opened. */
export function noteMoved(c: 'rot' | 'rx', one: OutFrame | SpoolEntry): void {
  if (!driven || !orders.__depLog) return
  const { acked, src } = writeTickets()
  const written = firstWrites.get(one) ?? 0
  const rest = 'tries' in one ? { s0: written, src } : { pr: !!one.pr, tx: one.rs?.text ?? null, ws: written }
  keep(traces.timeline, { c, t: now(), acked, ...rest }, TIMELINE)
}

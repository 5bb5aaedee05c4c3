/**
 * The creator after an old copy of their record was put back. A second event for a place that is taken would split the group for
 * good, so they sign nothing before its members have shown how far it went. One answer is not enough: that member may have slept
 * as long, or have been put back as well.
 */
import { signal } from '../base/signal.ts'
import { DAY_MS, HOUR_MS, now, span } from '../base/time.ts'
import type { GroupRecord, PeerKey } from '../state/types.ts'
import { recipients } from './members.ts'

/** Who is awake answers in minutes; the others are not waited for. */
const REST_MS = HOUR_MS
/** Nobody is left who could answer. */
const NOBODY_MS = 7 * DAY_MS

/** From here on the creator signs again. */
export const caughtUp = signal<GroupRecord>()

export function fallBehind(g: GroupRecord): void {
  g.behind = { at: now(), silent: recipients(g) }
}

/** The member has shown of the chain what they hold; `all`: nothing more of it is on its way. */
export function catchUp(g: GroupRecord, member: PeerKey, all: boolean): void {
  const { behind } = g
  if (!behind || !recipients(g).includes(member)) return
  if (all) behind.silent = behind.silent.filter((k) => k !== member)
  if (!behind.answered) Object.assign(behind, { answered: true, at: now() })
}

export function isBehind(g: GroupRecord): boolean {
  const { behind } = g
  if (!behind) return false
  behind.at = Math.min(behind.at, now()) // The clock was set back: the wait begins anew.
  const members = recipients(g)
  const isOver = now() - behind.at > span(behind.answered ? REST_MS : NOBODY_MS)
  if (!isOver && behind.silent.some((k) => members.includes(k))) return true
  delete g.behind
  caughtUp.emit(g)
  return false
}

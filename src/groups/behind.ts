/**
 * The creator after an old copy of their record was put back. A second event for a place that is taken would split the group for
 * good, so they sign nothing before its members have shown how far it went. One answer is not enough: that member may have slept
 * as long, or have been put back as well.
 */
import { signal } from '../base/signal.ts'
import { DAY_MS, HOUR_MS, now, since, span } from '../base/time.ts'
import type { GroupRecord, PeerKey } from '../state/types.ts'

/** Who is awake answers in minutes; the others are not waited for. Never less, since the first may have slept as long, too. */
const REST_MS = HOUR_MS
/** Nobody is left who could answer. */
const NOBODY_MS = 7 * DAY_MS

/** Two members may say any time that this is an old copy: nobody could ever send them away, if each such word began another wait. */
const FREE_MS = 3 * DAY_MS
export const hasWaited = ({ waited }: GroupRecord): boolean => waited !== undefined && since(waited) <= span(FREE_MS)

/** From here on the creator signs again. */
export const caughtUp = signal<GroupRecord>()

export function fallBehind(g: GroupRecord, asked: PeerKey[]): void {
  g.behind = { at: now(), silent: asked }
}

/** Somebody has shown what they hold of the chain. They may be a member of whom the old copy knows nothing. */
export function catchUp({ behind }: GroupRecord): void {
  if (behind && !behind.answered) Object.assign(behind, { answered: true, at: now() })
}

/** They know nothing of the group, or left it before this copy was made. */
export function knowsNoMore({ behind }: GroupRecord, asked: PeerKey): void {
  if (behind) behind.silent = behind.silent.filter((k) => k !== asked)
}

export function isBehind(g: GroupRecord): boolean {
  const { behind } = g
  if (!behind) return false
  behind.at = Math.min(behind.at, now()) // The clock was set back: the wait begins anew.
  const wait = span(behind.answered || !behind.silent.length ? REST_MS : NOBODY_MS)
  if (now() - behind.at <= wait) return true
  delete g.behind
  g.waited = behind.at + wait // Not now: a copy that was made while they waited may be put back much later.
  caughtUp.emit(g)
  return false
}

/**
 * Frames above the class of an ordinary reply, under the newer delivery: an empty answer that reports mail left over means
 * that one of the asked counters holds such a frame. They are asked among the strangers' requests, in a larger class.
 */
import { POLL_SLOTS, SESSION_POLL_PAD } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { memory } from '../memory.ts'
import { stranger } from '../peers.ts'
import { moreWaits, ringTake, type PollRing } from './plan.ts'
import { slots, type PollRequest } from './request.ts'

/** Slots of a strangers' request open to them, and counters of one contact in it. */
const M2_BIG_EACH = 3

/** What an answer with left-over mail says of the windows it was asked for. `took`: envelopes it brought. */
export function m2Left({ m, parts }: PollRequest, pad: number, left: boolean, took: number): void {
  if (!left) return
  for (const plan of parts) {
    moreWaits(plan)
    if (took) plan.deferred = true
  }
  if (took || (pad & 0xffff) !== SESSION_POLL_PAD) return
  for (const slot of slots(m)) {
    const plan = parts[m.part(slot)]
    const counter = m.counter(slot)
    if (!plan || stranger(plan.k) || plan.got.has(counter)) continue
    let big = memory.m2Big.get(plan.k)
    if (!big) memory.m2Big.set(plan.k, big = new Set())
    if (big.size < POLL_SLOTS) big.add(counter)
  }
}

const ring: PollRing = { list: [], at: 0 }

/** Counters to ask now; what still waits is noted again by the next empty answer. */
export function m2BigTake(room: number): { k: PeerKey; ctrs: number[] }[] {
  const { m2Big } = memory
  for (const k of m2Big.keys()) if (!state.sessions[k] || stranger(k)) m2Big.delete(k)
  const taken: { k: PeerKey; ctrs: number[] }[] = []
  for (const k of ringTake(ring, [...m2Big.keys()], m2Big.size)) {
    if (room <= 0) break
    const waiting = [...m2Big.get(k)!].filter((n) => n >= (state.recvCursor[k] ?? 0)).sort((a, b) => a - b)
    const ctrs = waiting.splice(0, Math.min(room, M2_BIG_EACH))
    if (waiting.length) m2Big.set(k, new Set(waiting))
    else m2Big.delete(k)
    if (!ctrs.length) continue
    taken.push({ k, ctrs })
    room -= ctrs.length
  }
  return taken
}

/**
 * After every pass over the own queues, one request of constant shape for the first frames of people the user has not
 * accepted yet, and for big frames of those accepted. It goes out whether or not anything waits.
 */
import { MultiFetch } from '../../core/index.ts'
import {
  anyReady, classRelay, COVER_PAD, COVER_PAD_TOP, FANOUT_MAX, POLL_SLOTS, relays, shuffled, type RelayEntry,
} from '../../net/index.ts'
import { now, span } from '../../base/time.ts'
import { delivery_v2 } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { PAD_HOLD } from '../../wire/index.ts'
import { mayFetch } from '../gates.ts'
import { memory } from '../memory.ts'
import { stranger } from '../peers.ts'
import { drainSpool, spoolFull } from '../receiving/spool.ts'
import { sidOf } from '../session/identity.ts'
import { m2BigTake } from './big-frames.ts'
import { pollStats } from './counts.ts'
import { ringTake, type PollRing, type WindowPlan } from './plan.ts'
import { decoyKey, type PollRequest } from './request.ts'
import { padWord, pollTake } from './take.ts'

/** The 8 KB class. */
const STR_PAD = padWord(8187, PAD_HOLD)
const M2_BIG_SLOTS = POLL_SLOTS / 2
/** Decoys no tick request uses. */
const FIRST_DECOY = FANOUT_MAX * POLL_SLOTS

const ring: PollRing = { list: [], at: 0 }

export async function pollStrangers(): Promise<void> {
  if (!mayFetch() || !anyReady('anonCh') || spoolFull() || !state.account) return
  const ready = shuffled(relays.filter((relay) => relay.anonCh.ready() && classRelay(relay)))
  if (!ready.length) return
  const q = strangersRequest()
  try {
    // One first: a lost answer must not cost every relay's copy.
    const [first, ...others] = ready
    const take = async (relay: RelayEntry): Promise<boolean> => {
      pollStats.str++
      const answer = await pollTake(relay, q, STR_PAD)
      if (answer?.spooled) void drainSpool()
      return !!answer
    }
    if (await take(first!) && mayFetch()) await Promise.all(others.map(take))
    for (const { k, got } of q.parts) {
      const held = memory.heldAt.get(k)
      if (!held) continue
      for (const counter of got) held.delete(counter)
      if (!held.size) memory.heldAt.delete(k)
    }
  } finally {
    q.m.free()
  }
}

function strangersRequest(): PollRequest {
  const m = new MultiFetch()
  const parts: WindowPlan[] = []
  const add = (k: PeerKey, sd: Hex | null, ctrs: number[]): void => {
    const c = state.contacts[k]!
    const sess = state.sessions[k]!
    try {
      m.add_many(sess, c.sign!, state.mySign!, ctrs, parts.length)
    } catch {
      return // Its slots become decoys.
    }
    parts.push({
      k, c, sess, sd, ctrs, cur: state.recvCursor[k] ?? 0, near: ctrs.length, far: 0, farFrom: -1, gap: false, advanced: false,
      lane: false, bulk: false, got: new Set(), hitFar: false, pending: false, deferred: false,
    })
  }
  if (delivery_v2()) for (const { k, ctrs } of m2BigTake(M2_BIG_SLOTS)) add(k, sidOf(k), ctrs)
  for (const k of strangersInTurn()) {
    const room = POLL_SLOTS - m.len
    if (!room) break
    const cursor = state.recvCursor[k] ?? 0
    const held = [...memory.heldAt.get(k) ?? []].filter((n) => n >= cursor).sort((a, b) => a - b).slice(0, room)
    const ctrs = [...held]
    for (let n = cursor; ctrs.length < Math.min(room, held.length + 2); n++) {
      if (!held.includes(n) && !state.recvDone[k]?.includes(n)) ctrs.push(n)
    }
    add(k, null, ctrs.sort((a, b) => a - b))
  }
  m.add_decoys(decoyKey(), FIRST_DECOY + m.len, POLL_SLOTS - m.len)
  m.mix()
  return { m, parts, lane: false, sel: 0 }
}

/** Those with a frame known to wait come first, the others by turns. */
function strangersInTurn(): PeerKey[] {
  const keys = Object.keys(state.sessions).filter((k) => state.contacts[k]?.sign && stranger(k))
  const holds = (k: PeerKey): boolean => !!memory.heldAt.get(k)?.size
  const others = keys.filter((k) => !holds(k))
  return [...shuffled(keys.filter(holds)), ...ringTake(ring, others, others.length)]
}

// ── The class of a queue poll ────────────────────────────────────────────────────────────────────────────────────

const QBIG_MS = 900_000
const QBIG_SPREAD = 0.2

/**
 * The largest class now and then, by the clock alone: it brings first contacts that an outsider made too big, and a poll
 * that followed the mail would show it.
 */
export function queuePad(relay: RelayEntry): number {
  if (!classRelay(relay)) return COVER_PAD_TOP
  relay.qBigAt ??= now() + span(Math.random() * QBIG_MS)
  const wait = relay.qBigAt - now()
  // A longer one was drawn before the clock was set back.
  if (wait > 0 && wait <= span(QBIG_MS * (1 + QBIG_SPREAD))) return padWord(COVER_PAD, PAD_HOLD)
  relay.qBigAt = now() + span(QBIG_MS * (1 - QBIG_SPREAD + 2 * QBIG_SPREAD * Math.random()))
  return padWord(COVER_PAD_TOP, PAD_HOLD)
}

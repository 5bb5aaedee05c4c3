/**
 * Which mailboxes a poll tick asks for. Each message of a peer lies in a mailbox of its own, named by the session and the
 * sender's counter, so receiving means walking counters upwards from a cursor. How many requests go out, and their shape,
 * depend only on how many contacts the user accepted: never on waiting mail.
 */
import { now, since } from '../../base/time.ts'
import {
  DETECT_MAX, FAR_BOOST, fileFast, LANE_IDLE_MS, MSG_TTL_MS, nearOf, POLL_SLOTS, pollTier, shuffled, STUCK_MIN, W_LEVELS,
} from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, Hex, PeerKey } from '../../state/types.ts'
import { addNote } from '../../store/index.ts'
import { memory } from '../memory.ts'
import { isHot, stranger } from '../peers.ts'
import { neighbours } from '../ports.ts'
import { sidOf } from '../session/identity.ts'
import { rxPassed, rxSkip } from '../session/received.ts'

/** Passed only after this long: another relay may still bring a genuine copy of the counter that failed. */
const FAIL_GRACE_MS = 20_000
/** A frame that vanished from the relays is passed after this long, with all of them up this many ticks in a row. */
const HOLE_SKIP_MS = 90_000
const HOLE_SKIP_POLLS = 25
/** A transfer touched this recently is drained fast, where the user chose that. */
const XFER_ACTIVE_MS = 300_000

/** One contact's window in one tick. */
export interface WindowPlan {
  k: PeerKey
  c: Contact
  sess: Uint8Array
  sd: Hex | null
  /** The cursor, and how many counters from it on. */
  cur: number
  near: number
  /** A stuck contact looks further ahead too: from `farFrom` (-1: not at all). `gap`: between decrypted frames. */
  far: number
  farFrom: number
  gap: boolean
  advanced: boolean
  /** An incoming transfer rides the largest reply class, or a fast drain. */
  lane: boolean
  bulk: boolean
  /** Counters asked, and those that some relay answered. */
  ctrs: number[]
  got: Set<number>
  hitFar: boolean
  /** A relay still holds mail of this contact: no gap is passed meanwhile. */
  pending: boolean
  /** A relay had more than fitted: this contact's lowest frame goes first next time. */
  deferred: boolean
}

/** A relay holds more of this contact's mail than it handed out. */
export function moreWaits(plan: WindowPlan): void {
  plan.pending = true
}

// ── How much of the tick each contact gets ───────────────────────────────────────────────────────────────────────

export interface Group {
  widths: [key: PeerKey, width: number][]
  bins: number
  accepted: boolean
}

/** Outsiders can never change the number of requests; every third tick one of them carries their windows. */
export function planTick(keys: readonly PeerKey[], strangersToo: boolean): Group[] {
  const accepted = keys.filter((key) => !stranger(key))
  const tier = pollTier(accepted.length)
  const own = strangersToo ? tier - 1 : tier
  const groups: Group[] = [{ widths: planWidths(accepted, own * POLL_SLOTS), bins: own, accepted: true }]
  if (strangersToo) groups.push({ widths: planWidths(keys.filter(stranger), POLL_SLOTS), bins: 1, accepted: false })
  return groups
}

/** Share of the places kept for hot contacts, other accepted ones, and strangers, when there are not enough for all. */
const RING_FLOOR = [0, 1 / 3, 1 / 6]

export function planWidths(keys: readonly PeerKey[], slots: number): [PeerKey, number][] {
  const hot = keys.filter(isHot).length
  const fits = W_LEVELS.find(([wide, narrow]) => hot * wide + (keys.length - hot) * narrow <= slots)
  if (fits) return keys.map((key) => [key, fits[isHot(key) ? 0 : 1]])
  const groups = [
    keys.filter(isHot),
    keys.filter((key) => !isHot(key) && !stranger(key)),
    keys.filter((key) => !isHot(key) && stranger(key)),
  ]
  const places = Math.floor(slots / 2)
  const shares = groups.map((group, i) => Math.min(group.length, Math.ceil(places * RING_FLOOR[i]!)))
  let left = places - shares.reduce((sum, share) => sum + share, 0)
  groups.forEach((group, i) => {
    const more = Math.min(left, group.length - shares[i]!)
    shares[i]! += more
    left -= more
  })
  return groups.flatMap((group, i) => ringTake(rings[i]!, group, shares[i]!).map((key): [PeerKey, number] => [key, 2]))
}

/** A rotation that keeps its place between ticks, so that everybody comes in turn, each lap in a new order. */
export interface PollRing {
  list: PeerKey[]
  at: number
}
const rings: PollRing[] = [{ list: [], at: 0 }, { list: [], at: 0 }, { list: [], at: 0 }]

export function ringTake(ring: PollRing, keys: readonly PeerKey[], n: number): PeerKey[] {
  const left = new Set(keys)
  const taken: PeerKey[] = []
  for (let laps = 0; taken.length < n && left.size;) {
    if (ring.at >= ring.list.length) {
      if (++laps > 2) break
      ring.list = shuffled(keys)
      ring.at = 0
    }
    const key = ring.list[ring.at++]!
    if (left.delete(key)) taken.push(key)
  }
  return taken
}

// ── The receive cursor and the window above it ───────────────────────────────────────────────────────────────────

/**
 * Moves the cursor over what is settled and lays the window. It moves only onto counters whose frame decrypted, or
 * provably failed while the peer went on: a relay's word that a mailbox is empty never moves it.
 */
export function prepScan(k: PeerKey, width: number): WindowPlan | undefined {
  const c = state.contacts[k]
  const sess = state.sessions[k]
  if (!c || !sess) return undefined
  const { recvStuck, detectAt, gapAt, recvFail, missSince } = memory
  const before = state.recvCursor[k] ?? 0
  const done = new Set(state.recvDone[k])
  const failed = recvFail.get(k)
  let cur = before
  for (;;) {
    if (done.delete(cur)) {
      cur++
      continue
    }
    const at = failed?.get(cur)
    if (at === undefined || since(at) <= FAIL_GRACE_MS || ![...done].some((n) => n > cur)) break
    rxSkip(k, cur, cur + 1)
    cur++
  }
  if (done.size) state.recvDone[k] = [...done].filter((n) => n >= cur)
  else delete state.recvDone[k]
  for (const seen of [failed, missSince.get(k)]) for (const n of seen?.keys() ?? []) if (n < cur) seen!.delete(n)
  if (cur !== before) {
    state.recvCursor[k] = cur
    rxPassed(k, cur)
    state._mut++
  }
  const plan: WindowPlan = {
    k, c, sess, sd: sidOf(k), cur, near: width, far: 0, farFrom: -1, gap: false, advanced: cur !== before, lane: false, bulk: false,
    ctrs: [], got: new Set(), hitFar: false, pending: false, deferred: false,
  }
  if (plan.advanced) {
    for (const part of [recvStuck, detectAt, gapAt]) part.delete(k)
    delete state.stuckSince[k]
    return plan
  }
  const stuck = (recvStuck.get(k) ?? 0) + 1
  recvStuck.set(k, stuck)
  if (stuck >= STUCK_MIN) lookFar(plan, width, stuck, done)
  return plan
}

function lookFar(plan: WindowPlan, width: number, stuck: number, done: ReadonlySet<number>): void {
  const { k, cur } = plan
  plan.near = nearOf(width)
  plan.far = width - plan.near
  const nearTop = cur + plan.near
  const suffixTop = done.size ? Math.max(...done) + 1 : 0
  if (stuck % 2 && suffixTop > nearTop) {
    const at = memory.gapAt.get(k) ?? 0
    let start = at < suffixTop ? Math.max(nearTop, at) : nearTop
    while (done.has(start)) start++
    if (start < suffixTop) {
      plan.farFrom = start
      plan.gap = true
      memory.gapAt.set(k, start + plan.far)
      return
    }
  }
  // Above the decrypted frames lands the peer's next one; where nothing decrypted, march on blindly.
  plan.farFrom = done.size ? Math.max(nearTop, suffixTop) : Math.max(nearTop, memory.detectAt.get(k) ?? 0)
}

/** `skip`: counters that are asked for otherwise, piece by piece or among the strangers' big frames. */
export function fillWindow(plan: WindowPlan, accepted: boolean, skip: (counter: number) => boolean): void {
  const { k } = plan
  plan.lane = accepted && neighbours.xferFrom(k, LANE_IDLE_MS)
  plan.bulk = accepted && fileFast() && neighbours.xferFrom(k, XFER_ACTIVE_MS)
  for (let n = plan.cur; plan.ctrs.length < plan.near; n++) if (!skip(n)) plan.ctrs.push(n)
  addFar(plan, plan.farFrom, plan.far, skip)
}

function addFar(plan: WindowPlan, from: number, count: number, skip: (counter: number) => boolean): void {
  for (let n = from; n < from + count; n++) if (!skip(n) && !plan.ctrs.includes(n)) plan.ctrs.push(n)
}

let farRot = 0
/** Slots that would hold decoys let stuck contacts look further; the shape of the requests stays the same. */
export function boostFar(plans: readonly WindowPlan[], slots: number): void {
  let spare = slots - plans.reduce((sum, plan) => sum + plan.ctrs.length, 0)
  const stuck = plans.filter((plan) => plan.far && !plan.lane)
  for (let i = 0; i < stuck.length && spare > 0; i++) {
    const plan = stuck[(farRot + i) % stuck.length]!
    const more = Math.min(FAR_BOOST, spare)
    const before = plan.ctrs.length
    addFar(plan, plan.farFrom + plan.far, more, () => false)
    plan.far += more
    if (plan.gap) memory.gapAt.set(plan.k, (memory.gapAt.get(plan.k) ?? 0) + more)
    spare -= plan.ctrs.length - before
  }
  farRot++
}

// ── Spreading the windows over the requests ──────────────────────────────────────────────────────────────────────

export interface PollBin {
  used: number
  items: { plan: WindowPlan; ctrs: number[] }[]
  accepted: boolean
  /** One piece of a big frame that this request asks for. */
  piece?: { key: string; index: number; plan: WindowPlan; counter: number }
}

let stripeRot = 0
/** Counters of one contact go to all requests in turn: each reply has room for about one small envelope. */
export function packStripes(plans: readonly WindowPlan[], tier: number, accepted: boolean): PollBin[] {
  const bins = Array.from({ length: tier }, (): PollBin => ({ used: 0, items: [], accepted }))
  const room = (bin: PollBin): number => POLL_SLOTS - bin.used
  const roomiest = (from: number): PollBin | undefined => {
    let best: PollBin | undefined
    for (let i = 0; i < bins.length; i++) {
      const bin = bins[(from + i) % bins.length]!
      if (room(bin) > 0 && (!best || room(bin) > room(best))) best = bin
    }
    return best
  }
  const put = (bin: PollBin, plan: WindowPlan, ctrs: readonly number[]): void => {
    const item = bin.items.find((other) => other.plan === plan)
    if (item) item.ctrs.push(...ctrs)
    else bin.items.push({ plan, ctrs: [...ctrs] })
    bin.used += ctrs.length
  }
  for (const plan of plans.filter(({ lane }) => lane)) {
    const bin = bins.find((other) => room(other) >= plan.ctrs.length) ?? roomiest(0)
    if (bin) put(bin, plan, plan.ctrs.slice(0, room(bin)))
  }
  for (const plan of plans.filter(({ lane }) => !lane)) {
    for (const counter of plan.ctrs) {
      const bin = roomiest(stripeRot++ % tier)
      if (!bin) break
      put(bin, plan, [counter])
    }
  }
  return bins
}

// ── After the replies ────────────────────────────────────────────────────────────────────────────────────────────

/**
 * Moves the far frontier on, and passes a gap that provably will not close: the frames expired, or they vanished while
 * every relay was up and the sender, who deposits in order, went on.
 */
export function afterScan(plan: WindowPlan, allUp: boolean): void {
  const { k, cur } = plan
  if (plan.advanced || sidOf(k) !== plan.sd || (state.recvCursor[k] ?? 0) !== cur) return
  if (plan.far) {
    const top = plan.farFrom + plan.far
    memory.detectAt.set(k, plan.hitFar || top - cur > DETECT_MAX ? 0 : top)
  }
  const stall = state.stuckSince[k]
  // One that begins in the future was noted before the clock was set back, and tells no age.
  if (stall?.at !== cur || stall.ts > now()) {
    state.stuckSince[k] = { at: cur, ts: now() }
    state._stuckP[k] = 0
    return
  }
  if (plan.pending) return
  const ticks = state._stuckP[k] = allUp ? (state._stuckP[k] ?? 0) + 1 : 0
  const done = state.recvDone[k]
  if (!allUp || !done?.length) return
  const age = since(stall.ts)
  const expired = age > MSG_TTL_MS
  if (!expired && !(age > HOLE_SKIP_MS && ticks >= HOLE_SKIP_POLLS)) return
  const lowest = Math.min(...done)
  const target = expired ? lowest : Math.min(lowest, cur + plan.near)
  if (target <= cur) return
  rxSkip(k, cur, target)
  state.recvCursor[k] = target
  delete state.stuckSince[k]
  state._mut++
  if (expired) addNote(k, 'sys.noteMissing', { n: target - cur })
  else console.warn(`Zelna: skipped ${target - cur} vanished frame(s) from ${k.slice(0, 8)} at ${cur}`)
}

/**
 * Relays keep mail for a time of their own. After a longer absence the missed envelopes are fetched from two elder relays
 * that none of the polled ones is related to: one mailbox a call, each call at its own moment.
 */
import { unhex } from '../../base/bytes.ts'
import { now } from '../../base/time.ts'
import {
  mail2_answer, mail2_elder_schedule, mail2_elder_tier, mail2_fetch, mail2_keep_d, mail2_pick_elders, MultiFetch,
} from '../../core/index.ts'
import { relays } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { amSecondary } from '../../vault/index.ts'
import { m2Reack, m2Stats } from '../mail/cells.ts'
import { m2Stem } from '../mail/holds.ts'
import { mail, type MailState } from '../mail/state.ts'
import { stranger } from '../peers.ts'
import { neighbours, type MailStem } from '../ports.ts'
import { drainSpool, spoolAddOne } from '../receiving/spool.ts'
import { sidOf } from '../session/identity.ts'

const M2_OLD_AHEAD = 4
/** Calls of one absence, fresh asks of a mailbox that had more, and plans drawn again after an elder got out of reach. */
const M2_OLD_MAX = 256
const M2_OLD_LEFT = 3
const M2_OLD_REPLAN = 3
/** The storage level believed of a relay that the catalogue does not list. */
const M2_TIER_UNKNOWN = 1
const M2_FETCH2 = 0x10000

interface Plan {
  m2: MailState
  stem: MailStem
  need: number
  elders: Hex[]
  asked: Set<string>
  n: number
}

const session = {
  /** The absence this online session began with, until it is judged; -1 when there is none to judge. */
  away: -1,
  /** The level of elder relays wanted while no plan could start. */
  want: 0,
  replans: 0,
  plan: null as Plan | null,
}

export function m2CameOnline(awayMs: number): void {
  Object.assign(session, { away: awayMs, want: 0, replans: 0, plan: null })
}

/** A relay's answer states how many days it keeps mail; the first such answer lets the absence be judged. */
export function m2Stated(relay: Hex, days: number): void {
  if (!mail.m2) return
  mail.m2.keep.set(relay, days)
  m2Elder()
}

const levelOf = (relay: Hex): number => {
  try {
    return neighbours.catalogue().find((row) => row.relay_pub === relay)?.level ?? M2_TIER_UNKNOWN
  } catch {
    return M2_TIER_UNKNOWN
  }
}

function m2Elder(): void {
  const { m2 } = mail
  if (session.away < 0 || !m2?.keep.size) return
  const keeps = [...m2.keep].map(([relay, days]) => mail2_keep_d(days & 0xffff, levelOf(relay)))
  const need = mail2_elder_tier(session.away, Math.min(...keeps))
  session.away = -1
  if (!need) return
  m2Stats.oldNeed = session.want = need
  m2OldTry()
}

/** Every tick tries again until the name service's way out and fitting elders are there. */
export function m2OldTry(): void {
  const stem = session.want && !session.plan ? m2Stem() : undefined
  if (stem && startPlan(session.want, stem)) session.want = 0
}

function startPlan(need: number, stem: MailStem): boolean {
  const { m2 } = mail
  const elders = m2 ? pickElders(need, stem) : []
  if (!m2 || !elders.length) return false
  const plan: Plan = session.plan = { m2, stem, need, elders, asked: new Set(), n: 0 }
  const boxes = Object.keys(state.sessions)
    .filter((k) => state.contacts[k]?.sign && !stranger(k))
    .flatMap((k) => Array.from({ length: M2_OLD_AHEAD }, (_, i): Box => ({ k, n: (state.recvCursor[k] ?? 0) + i })))
  addBoxes(plan, boxes)
  return true
}

/** None while the catalogue can't be read: who is related to the own relays stands only there. */
function pickElders(need: number, stem: MailStem): Hex[] {
  try {
    const own = new Set(relays.map((relay) => relay.key.toLowerCase()))
    const families = new Set(neighbours.catalogue().filter((row) => own.has(row.relay_pub)).map((row) => row.group))
    const rows = stem.elders().filter(({ relay_pub, group }) => /^[0-9a-f]{64}$/.test(relay_pub) && /^[0-9a-f]{16}$/.test(group)
      && !own.has(relay_pub) && !families.has(group))
    const chosen = mail2_pick_elders(unhex(rows.map((row) => row.group).join('')), Uint8Array.from(rows, (row) => row.level), need)
    return Array.from(chosen, (i) => rows[i]!.relay_pub)
  } catch {
    return []
  }
}

interface Box {
  k: PeerKey
  n: number
}
interface Call extends Box {
  elder: Hex
  tries: number
}

function addBoxes(plan: Plan, boxes: readonly Box[]): void {
  const calls: Call[] = []
  for (const { k, n } of boxes) {
    const name = `${k}|${n}`
    if (plan.asked.has(name)) continue
    plan.asked.add(name)
    for (const elder of plan.elders) calls.push({ k, n, elder, tries: 0 })
  }
  schedule(plan, calls)
}

function schedule(plan: Plan, calls: readonly Call[]): void {
  if (!calls.length) return
  let moments: Float64Array
  try {
    moments = mail2_elder_schedule(calls.length)
  } catch {
    return
  }
  for (let i = 0; i + 1 < moments.length; i += 2) {
    const one = calls[moments[i]!]
    if (one) setTimeout(() => void callElder(plan, one).catch(() => {}), moments[i + 1]!)
  }
}

async function callElder(plan: Plan, { k, n, elder, tries }: Call): Promise<void> {
  const current = (): boolean => session.plan === plan && mail.m2 === plan.m2
  const c = state.contacts[k]
  const sess = state.sessions[k]
  if (!current() || amSecondary() || plan.n >= M2_OLD_MAX) return
  if (!c?.sign || !sess || !state.mySign || stranger(k) || (state.recvCursor[k] ?? 0) > n) return
  plan.n++
  const sd = sidOf(k) ?? undefined
  const m = new MultiFetch()
  try {
    m.add(sess, c.sign, state.mySign, n, 1, 0)
    m.mix()
    let reply: Uint8Array
    try {
      reply = await plan.stem.call(elder, m.requestOld(unhex(elder)))
    } catch (error) {
      if ((error as { code?: unknown } | null)?.code === 'relays') lostElder(plan)
      return
    }
    if (!current() || mail2_answer(reply) !== M2_FETCH2) return
    const { hit, spooled, left } = takeOld(m, reply, { k, n, sd })
    if (left && tries < M2_OLD_LEFT) schedule(plan, [{ k, n, elder, tries: tries + 1 }])
    if (spooled) await drainSpool()
    if (hit) addBoxes(plan, [{ k, n: n + 1 }])
  } finally {
    m.free()
  }
}

function takeOld(m: MultiFetch, reply: Uint8Array, { k, n, sd }: Box & { sd: Hex | undefined }) {
  const answer = mail2_fetch(reply)
  try {
    let hit = false
    let spooled = false
    for (let i = 0; i < answer.len; i++) {
      const envelope = answer.get(i)
      const raw = answer.raw(i)
      if (!envelope || !raw || m.bind(envelope) < 0) continue // An elder is not trusted for placement either.
      hit = true
      if (spoolAddOne(envelope, { rk: k, rn: n, ...(sd && { sd }) }, raw)) spooled = true
      else m2Reack(raw, k, sd)
    }
    return { hit, spooled, left: answer.left }
  } finally {
    answer.free()
  }
}

/** The call never left. The next tick draws a plan from the elders reachable then. */
function lostElder(plan: Plan): void {
  plan.n--
  if (session.plan !== plan || session.replans >= M2_OLD_REPLAN) return
  session.replans++
  session.plan = null
  session.want = plan.need
}

/** How long this device was away, from its coarse last-online mark. */
export const awaySince = (on: number): number => (on ? now() - on : 0)

/**
 * The first frame to a peer without a session: an initiate built on the peer's prekey bundle, sealed to its private
 * queue. The session is committed and saved before a byte leaves, and the exact bytes are kept: until a relay quorum has
 * them, every retry deposits the same ones. A new initiate would show the first message twice and lose the answer.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { DAY_MS, isDue, now, since, span } from '../../base/time.ts'
import { send_initiate_queue_ext } from '../../core/index.ts'
import { anyReady, depositAll, depRefusal, fetchBundleAny } from '../../net/index.ts'
import { run } from '../../state/run.ts'
import { pfObj, pfTag } from '../../state/ledgers.ts'
import { state } from '../../state/state.ts'
import type { Contact, Hex, OutboxItem, PeerKey, PendingFirst } from '../../state/types.ts'
import { amSecondary, save, saveAhead } from '../../vault/index.ts'
import { memory } from '../memory.ts'
import { allMessages } from '../session/bubbles.ts'
import { commitInit, type Initiate } from '../session/commit.ts'
import { extInit } from '../session/ext.ts'
import { nextEp, retireSession } from '../session/identity.ts'
import { fetchBundleFreshest, readBundle } from '../session/peer-keys.ts'
import { resetCounters } from '../session/reset.ts'
import { myQueueBytes } from '../session/route.ts'

type FirstRecord = Exclude<PendingFirst, string>

/** Signed-prekey generations an ext-aware peer keeps: an initiate built on an older one can never open. */
export const SX_SPK_KEEP = 8
const CARD_FRESH_MS = 7 * DAY_MS

const PF_REFUSE_N = 5
const PF_REFUSE_MS = 60_000
const PF_STUCK_MS = 600_000
const PF_GAP_MS = 30_000

export interface FirstOptions {
  mid?: Hex
  /** Uses no one-time prekey, so that a relay serving a spent one cannot make it fail. */
  repair?: boolean
}
interface BuiltFirst {
  r: Initiate
  ch: 'anonCh'
  ep: number
  repair: boolean
}

/**
 * Builds the initiate and commits nothing. Nothing without the peer's queue: a mailbox derived from the peer's identity
 * would tell the relay whom the initial is for. Raises when the core refuses the bundle.
 */
export function initiateFirst(
  c: Contact, bundle: Uint8Array, payload: Uint8Array, o: FirstOptions = {},
): BuiltFirst | null {
  if (amSecondary() || !c.q || !c.sign || !state.account) return null
  const claim = c.rkNext
  const repair = !!claim || !!o.repair
  const ep = nextEp()
  const made = send_initiate_queue_ext(
    state.account, c.sign, bundle, unhex(c.q.id), unhex(c.q.token), c.q.pow, payload, extInit(o.mid, claim),
    myQueueBytes() ?? new Uint8Array(), ep, !repair,
  )
  try {
    const { session, request, eph, inner, peer_dh, peer_pq, peer_pq_gen, prekeyId } = made
    return { r: { session, request, eph, inner, peer_dh, peer_pq, peer_pq_gen, prekeyId }, ch: 'anonCh', ep, repair }
  } finally {
    made.free()
  }
}

export type FirstOutcome =
  /** On a relay quorum; `superseded`: another initiate became the session meanwhile, so its text must go once more. */
  | { kind: 'landed'; superseded: boolean }
  /** Not deposited: the record stays and the next pass sends the same bytes. `superseded` as above: it is gone then. */
  | { kind: 'cached'; record: FirstRecord; superseded: boolean; why: 'depFail' | 'unsaved' }
  /** The peer shows another identity key: the person decides. */
  | { kind: 'held' }
  | { kind: 'noQueue' }
  /** The contact was deleted while the deposit was out. */
  | { kind: 'gone' }

/** Builds, commits, saves and deposits a first contact. `own` names whose plaintext the bytes carry. */
export async function startSession(
  key: PeerKey, c: Contact, bundle: Uint8Array, payload: Uint8Array, own: string, o: FirstOptions & { user?: boolean },
): Promise<FirstOutcome> {
  const built = initiateFirst(c, bundle, payload, o)
  if (!built) return { kind: 'noQueue' }
  const { r, ep, repair } = built
  // What nobody pressed send for never follows the peer to a changed identity key.
  const committed = commitInit(key, c, r, bundle, {
    repair: repair || !o.user, user: !!o.user, otk: !repair, ep, ...(o.mid && { mid: o.mid }),
  })
  if (!committed) return { kind: 'held' }
  const record: FirstRecord = { req: hex(r.request), own, q: c.q!.id, ...(anyReady('anonCh') && { out: 1 }) }
  state.pendingFirst[key] = record
  state._mut++
  const superseded = (): boolean => !!c.sync && c.oe !== hex(r.eph)
  const live = (): boolean => state.contacts[key] === c
  // A peer that holds a session this device lost would answer into nothing: the record first, then the bytes.
  if (!(await saveAhead('first'))) {
    run.saveWedged = true
    return live() ? { kind: 'cached', record, superseded: superseded(), why: 'unsaved' } : { kind: 'gone' }
  }
  const accepted = await depositAll('anonCh', r.request, undefined, false, key)
  if (!live()) return { kind: 'gone' }
  // An outbox pass may have deposited the same bytes meanwhile.
  if (!accepted && !record.sent) return { kind: 'cached', record, superseded: superseded(), why: 'depFail' }
  forgetFirst(key, record)
  return { kind: 'landed', superseded: superseded() }
}

/** Removes the record only while it is still this one: another initiate may have taken its place. */
export function forgetFirst(key: PeerKey, record: PendingFirst | undefined): void {
  if (record === undefined || state.pendingFirst[key] !== record) return
  delete state.pendingFirst[key]
  state._mut++
}

/** Whose bytes they are from now on: the text went back into the outbox. */
export function handOver(key: PeerKey, record: FirstRecord, item: OutboxItem): void {
  record.own = pfTag(item)
  state.pendingFirst[key] = record
  state._mut++
}

// ── Which bundle ─────────────────────────────────────────────────────────────────────────────────────────────────

export interface FoundBundle {
  bundle: Uint8Array | null
  /** Some relay answered at all. */
  reached: boolean
  /** Came without asking the directory in this call. */
  embedded: boolean
}

/** `auto`: nobody pressed send; such a look-up would tell a relay more than it must know. */
export async function firstContactBundle(c: Contact, auto = false): Promise<FoundBundle> {
  const key = hex(c.sign!)
  const base = state._biBase[key]
  if (base && !c.bot) {
    delete state._biBase[key]
    return { bundle: base, reached: true, embedded: true }
  }
  // A bot publishes a new bundle with every restart: its card soon names a prekey it has dropped.
  if (!c.cardBundle || c.bot) return { ...(await fetchBundleAny(c.sign!)), embedded: false }
  const card = { bundle: unhex(c.cardBundle), reached: true, embedded: true }
  if (!talkedBefore(key, c) || (auto && cardFresh(c))) return card
  const found = await fetchBundleFreshest(c.sign!, c.peerPq ? c.peerPqGen ?? 0 : 0)
  return found.bundle ? { bundle: found.bundle, reached: true, embedded: false } : card
}

function talkedBefore(key: PeerKey, c: Contact): boolean {
  if (state.seedHist[key]?.length) return true
  for (const m of allMessages(c)) if (m.who === 'them') return true
  return false
}

/** Generation of a card's bundle; null for one that does not verify. */
const cardGens = new Map<Hex, number | null>()
function cardGen(c: Contact): number | null {
  if (!c.cardBundle || !c.sign) return null
  let gen = cardGens.get(c.cardBundle)
  if (gen === undefined) {
    gen = readBundle(unhex(c.cardBundle), c.sign)?.prekeyId ?? null
    cardGens.set(c.cardBundle, gen)
  }
  return gen
}

/** The peer still holds the generation its card names, as far as its cached key tells. */
function cardFresh(c: Contact): boolean {
  const gen = cardGen(c)
  return gen !== null && !!c.sync && !!c.peerPq && since(c.peerPqAt ?? 0) < CARD_FRESH_MS
    && (c.peerPqGen ?? 0) - gen <= SX_SPK_KEEP - 2
}

const BACKOFF_MS = 30_000

/** Relays answered and none had a bundle: the peer has to publish one first. */
export function fcBackoff(key: PeerKey, c: Contact, found: FoundBundle): void {
  if (found.reached && !found.bundle && !c.cardBundle) {
    memory.fcNext.set(key, now() + BACKOFF_MS + Math.floor(Math.random() * BACKOFF_MS))
  }
}
export const fcWaits = (key: PeerKey): boolean => !isDue(memory.fcNext.get(key) ?? 0, 2 * BACKOFF_MS)
export function fcBackoffClear(key?: PeerKey): void {
  if (key === undefined) memory.fcNext.clear()
  else memory.fcNext.delete(key)
}

// ── Cached initials that will never land ─────────────────────────────────────────────────────────────────────────

/**
 * Drops a cached initial together with the session it committed; the next attempt starts afresh. Refuses for bytes that
 * lie on a relay, since the peer adopts that session in any case, and for a group's, which the group retries itself.
 */
export function pfDrop(key: PeerKey, record: PendingFirst | undefined): boolean {
  if (typeof record !== 'object' || state.pendingFirst[key] !== record || record.sent || record.own === 'c:ginit') return false
  retireSession(key)
  state.pendingInit.delete(key)
  delete state.pendingFirst[key]
  resetCounters(key)
  memory.pfRefused.delete(key)
  fcBackoffClear(key)
  const c = state.contacts[key]
  if (c) delete c.sx
  save('pf-drop')
  return true
}

/** Counts one failed re-deposit and gives the reason; enough of them drop the initial. */
export function pfRefused(key: PeerKey, record: PendingFirst | undefined, request: Uint8Array): string {
  if (typeof record !== 'object') return 'pf-depFail'
  const t = now()
  let seen = memory.pfRefused.get(key)
  if (!seen || seen.rec !== record || since(seen.last) > PF_GAP_MS) seen = { rec: record, n: 0, since: t, last: t }
  memory.pfRefused.set(key, seen)
  seen.n++
  seen.last = t
  const enough = (ms: number): boolean => seen.n >= PF_REFUSE_N && t - seen.since >= ms

  const refusal = depRefusal(request)
  if (!refusal) {
    // Should a relay hold a copy whose answer got lost, the new initiate replaces it at the peer.
    if (enough(span(PF_STUCK_MS))) pfDrop(key, record)
    return 'pf-depFail'
  }
  if (/token/i.test(refusal)) {
    // A dead queue: each rebuild would spend a one-time prekey. Only a new queue of the peer helps.
    memory.qDead.add(key)
  } else if (enough(PF_REFUSE_MS)) {
    const q = state.contacts[key]?.q
    if (q && /proof-of-work/i.test(refusal)) q.pow = true
    pfDrop(key, record)
  }
  return 'pf-refused:' + refusal
}

/**
 * The peer proved a live session, so a never-deposited initial only blocks the queue. `landed`: its frame decrypted on
 * the session this side initiated, so the initiate reached the peer after all.
 */
export function pfObsolete(key: PeerKey, landed: boolean): void {
  const record = pfObj(key)
  if (!record || record.sent || record.own === 'c:ginit') return
  if (landed) record.sent = true
  else delete state.pendingFirst[key]
  memory.pfRefused.delete(key)
  state._mut++
}

/**
 * A reply route that the peer authenticated. It fills a missing queue and replaces one that relays called dead; a queue
 * that works, or that the person entered, is never overwritten.
 */
export function learnRoute(key: PeerKey, route: Uint8Array): boolean {
  const c = state.contacts[key]
  if (!c || route.length < 33) return false
  const id = hex(route.subarray(0, 16))
  const token = hex(route.subarray(16, 32))
  const dead = !!c.q && memory.qDead.has(key)
  if (/^0+$/.test(id) || /^0+$/.test(token) || (c.q && (!dead || (c.q.id === id && c.q.token === token)))) return false
  c.q = { id, token, pow: route[32] !== 0 }
  state._mut++
  if (dead) {
    memory.qDead.delete(key)
    pfDrop(key, state.pendingFirst[key])
    fcBackoffClear(key)
  }
  return true
}

/**
 * The first frame to a peer without a session: an initiate built on the peer's prekey bundle, sealed to its private
 * queue. The session is committed and saved before a byte leaves, and the exact bytes are kept: until a relay quorum has
 * them, every retry deposits the same ones. A new initiate would show the first message twice and lose the answer.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { DAY_MS, since } from '../../base/time.ts'
import { send_initiate_queue_ext } from '../../core/index.ts'
import { anyReady, depositAll, fetchBundleAny } from '../../net/index.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import type { Contact, Hex, PeerKey } from '../../state/types.ts'
import { amSecondary, saveAhead } from '../../vault/index.ts'
import { allMessages } from '../session/bubbles.ts'
import { forgetFirst, type FirstRecord } from '../session/cached-first.ts'
import { commitInit, type Initiate } from '../session/commit.ts'
import { extInit } from '../session/ext.ts'
import { nextEp } from '../session/identity.ts'
import { fetchBundleFreshest, readBundle } from '../session/peer-keys.ts'
import { myQueueBytes } from '../session/route.ts'

/** Signed-prekey generations an ext-aware peer keeps: an initiate built on an older one can never open. */
export const SX_SPK_KEEP = 8
const CARD_FRESH_MS = 7 * DAY_MS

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
  const accepted = await depositAll('anonCh', r.request, undefined, 0, key)
  if (!live()) return { kind: 'gone' }
  // An outbox pass may have deposited the same bytes meanwhile.
  if (!accepted && !record.sent) return { kind: 'cached', record, superseded: superseded(), why: 'depFail' }
  forgetFirst(key, record)
  return { kind: 'landed', superseded: superseded() }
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

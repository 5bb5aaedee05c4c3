/**
 * Calls: one key agreement for each, inside the session of two people, and what follows from it. A call's secrets stay here
 * behind a handle; only the keys of one minute leave, for the platform's own cipher.
 *
 *   root     = HKDF(KEM secret | X25519 secret, session seed, CALL ROOT | parties | H(offer | acceptance))
 *   epoch i  = HKDF(root, none, CALL EPOCH | direction | i): key 16, salt 4. Minutes since the caller's start; both sides
 *              go on without a word, and a clock that goes back holds the present one
 *   conduit  = HKDF(root, none, CALL CONDUIT): the token of each side, from which relays know the place where both meet
 *   ranking  = HKDF(root, none, CALL RANKING): orders the relays that both know, in the same way on both sides
 */
import { bytesEq, exactly, gConcat, NOTHING, u32le } from '../base/bytes.ts'
import {
  bytes, CALL_WORK_BITS, callWork, conduitId, conduitToken, count, decode, encode, encodeRequest, fixed, record, type ValueOf,
} from '../wire/index.ts'
import { Account } from './accounts.ts'
import {
  grind, hkdfSha256, KEM_CIPHERTEXT_LENGTH, KEM_PUBLIC_LENGTH, KEM_SEED_LENGTH, kemDecapsulate, kemEncapsulate, kemPublic, randomBytes, sha256,
  x25519, x25519Public,
} from './binding.ts'
import { LABELS } from './labels.ts'
import { result, type CoreResult } from './objects.ts'
import { sharedOf } from './ratchet.ts'
import { withSecrets } from './secrets.ts'

const EPOCH_MS = 60_000
/** People's clocks are minutes off: so many epochs behind and ahead are served. */
const EPOCH_WINDOW = 128
const RELAY_ID = 8
const MAX_RELAYS = 32
/** Offer and acceptance look alike from outside. The client writes its mark into the last three bytes, which stay free. */
const BODY_SIZE = 1536

const common = { salt: fixed(16), capabilities: bytes(8), relays: bytes(MAX_RELAYS * RELAY_ID) }
const offerLayout = record({ callId: fixed(16), startMs: count, eph: fixed(32), kem: bytes(KEM_PUBLIC_LENGTH, KEM_PUBLIC_LENGTH), ...common })
const acceptLayout = record({ callId: fixed(16), eph: fixed(32), kem: bytes(KEM_CIPHERTEXT_LENGTH, KEM_CIPHERTEXT_LENGTH), ...common })
type Offer = ValueOf<typeof offerLayout>
type Accept = ValueOf<typeof acceptLayout>

function pad(content: Uint8Array): Uint8Array {
  const body = new Uint8Array(BODY_SIZE)
  body.set(content)
  return body
}

const CALLER = 1
const CALLEE = 2
type Side = typeof CALLER | typeof CALLEE

interface Agreed {
  root: Uint8Array
  side: Side
  epoch: number
  ownRelays: Uint8Array
  peerRelays: Uint8Array
}
interface Call {
  startMs: number
  /** The caller's, until the peer has accepted. */
  offered?: { offer: Offer; secret: Uint8Array; kemSeed: Uint8Array }
  agreed?: Agreed
}

const calls = new Map<number, Call>()
let last = 0

function open(call: Call): number {
  do last = (last + 1) >>> 0 || 1
  while (calls.has(last))
  calls.set(last, call)
  return last
}

function callOf(handle: number): Call {
  const call = calls.get(handle)
  if (!call) throw new Error('core: no such call')
  return call
}
function agreedOf(handle: number): Agreed {
  const { agreed } = callOf(handle)
  if (!agreed) throw new Error('core: the call is not agreed on')
  return agreed
}

export interface CallCreate extends CoreResult {
  readonly handle: number
  readonly offer_body: Uint8Array
}
export interface RecvKey extends CoreResult {
  readonly epoch: number
  readonly k_recv: Uint8Array
  readonly salt4_recv: Uint8Array
  readonly dir_recv: number
}
export interface CallKeys extends RecvKey {
  readonly handle: number
  readonly k_send: Uint8Array
  readonly salt4_send: Uint8Array
  readonly dir_send: number
  readonly call_start_ms: number
  readonly conduit_id: Uint8Array
  /** The callee's answer to the offer; empty otherwise. */
  readonly accept_body: Uint8Array
}

function relaySet(ids: Uint8Array): Uint8Array {
  if (ids.length % RELAY_ID || ids.length > MAX_RELAYS * RELAY_ID) throw new RangeError('core: not a set of relays')
  return ids.slice()
}

export function call_offer_create(account: Uint8Array, session: Uint8Array, call_start_ms: number, relay_ids: Uint8Array): CallCreate {
  new Account(account)
  sharedOf(session)
  const secret = randomBytes(32)
  const kemSeed = randomBytes(KEM_SEED_LENGTH)
  const offer: Offer = {
    callId: randomBytes(16), startMs: Math.max(0, Math.floor(call_start_ms)), eph: x25519Public(secret), kem: kemPublic(kemSeed),
    salt: randomBytes(16), capabilities: NOTHING, relays: relaySet(relay_ids),
  }
  const handle = open({ startMs: offer.startMs, offered: { offer, secret, kemSeed } })
  return result<CallCreate>('CallCreate', { handle, offer_body: pad(encode(offerLayout, offer)) })
}

function agree(session: Uint8Array, offer: Offer, accept: Accept, secrets: Uint8Array): Uint8Array {
  const { seed, parties } = sharedOf(session)
  const said = sha256(encode(offerLayout, offer), encode(acceptLayout, accept))
  return hkdfSha256(secrets, seed, [LABELS.callRoot, parties, said], 32)
}

export function call_offer_accept(account: Uint8Array, session: Uint8Array, offer_body: Uint8Array, relay_ids: Uint8Array): CallKeys {
  new Account(account)
  const offer = decode(offerLayout, offer_body.slice())
  return withSecrets((keep) => {
    const secret = keep(randomBytes(32))
    const kem = kemEncapsulate(offer.kem)
    const accept: Accept = {
      callId: offer.callId, eph: x25519Public(secret), kem: kem.ciphertext, salt: randomBytes(16), capabilities: NOTHING,
      relays: relaySet(relay_ids),
    }
    const root = agree(session, offer, accept, keep(gConcat(keep(kem.shared), keep(x25519(secret, offer.eph)))))
    const agreed: Agreed = { root, side: CALLEE, epoch: 0, ownRelays: accept.relays, peerRelays: offer.relays }
    return keysOf(open({ startMs: offer.startMs, agreed }), pad(encode(acceptLayout, accept)))
  })
}

export function call_offer_finalize(handle: number, session: Uint8Array, accept_body: Uint8Array): CallKeys {
  const call = callOf(handle)
  if (!call.offered) throw new Error('core: the call is agreed on already')
  const { offer, secret, kemSeed } = call.offered
  const accept = decode(acceptLayout, accept_body.slice())
  if (!bytesEq(accept.callId, offer.callId)) throw new Error('core: the acceptance is of another call')
  return withSecrets((keep) => {
    const shared = keep(gConcat(keep(kemDecapsulate(kemSeed, accept.kem)), keep(x25519(secret, accept.eph))))
    const root = agree(session, offer, accept, shared)
    call.agreed = { root, side: CALLER, epoch: 0, ownRelays: offer.relays, peerRelays: accept.relays }
    forgetOffer(call)
    return keysOf(handle)
  })
}

function forgetOffer(call: Call): void {
  call.offered?.secret.fill(0)
  call.offered?.kemSeed.fill(0)
  delete call.offered
}

function epochKeys({ root }: Agreed, side: Side, epoch: number): { key: Uint8Array; salt: Uint8Array } {
  const both = hkdfSha256(root, NOTHING, [LABELS.callEpoch, Uint8Array.of(side), u32le(epoch)], 20)
  const parts = { key: both.slice(0, 16), salt: both.slice(16) }
  both.fill(0)
  return parts
}

const otherSide = (side: Side): Side => (side === CALLER ? CALLEE : CALLER)

function recvFields(agreed: Agreed, epoch: number) {
  const side = otherSide(agreed.side)
  const { key, salt } = epochKeys(agreed, side, epoch)
  return { epoch, k_recv: key, salt4_recv: salt, dir_recv: side }
}

function keysOf(handle: number, accept_body: Uint8Array = NOTHING): CallKeys {
  const { startMs } = callOf(handle)
  const agreed = agreedOf(handle)
  const { key, salt } = epochKeys(agreed, agreed.side, agreed.epoch)
  return result<CallKeys>('CallKeys', {
    handle, ...recvFields(agreed, agreed.epoch), k_send: key, salt4_send: salt, dir_send: agreed.side, call_start_ms: startMs,
    conduit_id: meeting(agreed).conduit, accept_body,
  })
}

export function call_send_rekey(handle: number, now_ms: number): CallKeys {
  const agreed = agreedOf(handle)
  const epoch = Math.floor(Math.max(0, now_ms - callOf(handle).startMs) / EPOCH_MS) >>> 0
  agreed.epoch = Math.max(agreed.epoch, epoch)
  return keysOf(handle)
}

export function call_recv_key(handle: number, epoch: number): RecvKey {
  const agreed = agreedOf(handle)
  if (!Number.isInteger(epoch) || epoch < 0 || Math.abs(epoch - agreed.epoch) > EPOCH_WINDOW) throw new RangeError('core: an epoch out of reach')
  return result<RecvKey>('RecvKey', recvFields(agreed, epoch))
}

/** When two people call each other at once: -1 for the one who answers instead. */
export function call_glare_cmp(account: Uint8Array, session: Uint8Array): -1 | 0 | 1 {
  const { peer } = sharedOf(session)
  if (!peer) throw new Error('core: the session is too old to name its peer')
  const [own, other] = [new Account(account).identity, peer].map((identity) => sha256(identity))
  const at = own!.findIndex((byte, i) => byte !== other![i])
  return at < 0 ? 0 : own![at]! < other![at]! ? -1 : 1
}

function meeting({ root }: Agreed) {
  const tokens = hkdfSha256(root, NOTHING, LABELS.callConduit, 32)
  const [creator, joiner] = [tokens.slice(0, 16), tokens.slice(16)]
  const [creatorHash, joinerHash] = [conduitToken(creator, sha256), conduitToken(joiner, sha256)]
  return { creator, joiner, creatorHash, joinerHash, conduit: conduitId(creatorHash, joinerHash, sha256) }
}

/** The same bytes go to every relay that the call tries. */
export function call_conduit(handle: number, creator: boolean): Uint8Array {
  const place = meeting(agreedOf(handle))
  const { conduit } = place
  if (!creator) {
    return encodeRequest({ kind: 'CallAttach', conduit, token: place.joiner, otherTokenHash: place.creatorHash, work: undefined })
  }
  const work = grind(callWork(conduit, place.creator), CALL_WORK_BITS, 0, Number.MAX_SAFE_INTEGER)
  return encodeRequest({ kind: 'CallAttach', conduit, token: place.creator, otherTokenHash: place.joinerHash, work })
}

export const call_frame_req = (seq: number, sealed: Uint8Array): Uint8Array =>
  encodeRequest({ kind: 'CallFrame', sequence: seq, frame: sealed })

/** The relays that both sides named, best first. */
export function call_relay_ladder(handle: number): Uint8Array {
  const { root, ownRelays, peerRelays } = agreedOf(handle)
  const key = hkdfSha256(root, NOTHING, LABELS.callRanking, 32)
  const ids = (set: Uint8Array) => Array.from({ length: set.length / RELAY_ID }, (_, i) => set.subarray(i * RELAY_ID, (i + 1) * RELAY_ID))
  const theirs = new Set(ids(peerRelays).map(String))
  const shared = new Map(ids(ownRelays).filter((id) => theirs.has(String(id))).map((id) => [String(id), id]))
  const scored = [...shared.values()].map((id) => ({ id, score: sha256(LABELS.callScore, key, exactly(id, RELAY_ID, 'relay id')) }))
  scored.sort((a, b) => {
    const at = a.score.findIndex((byte, i) => byte !== b.score[i])
    return at < 0 ? 0 : b.score[at]! - a.score[at]!
  })
  return gConcat(...scored.map(({ id }) => id))
}

export function call_close(handle: number): void {
  const call = calls.get(handle)
  if (!call) return
  forgetOffer(call)
  call.agreed?.root.fill(0)
  calls.delete(handle)
}

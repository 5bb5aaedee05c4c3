/**
 * First contact, the initiator's side: one call verifies the peer's bundle, begins the session, seals the first frame and
 * gives the deposit. Nothing is kept here: what later attempts need is in `request`, `inner` and `session`.
 */
import { NOTHING } from '../base/bytes.ts'
import { encodeRequest, inboxId, QUEUE_WORK_BITS, queueWork, type Bundle } from '../wire/index.ts'
import { Account } from './accounts.ts'
import { begin, type First } from './agreement.ts'
import { grind, sha256 } from './binding.ts'
import { verifiedBundle } from './bundles.ts'
import { readInitial, writeContent } from './contents.ts'
import { result, type CoreResult } from './objects.ts'
import { seal, type Receiver } from './seal.ts'
import { DEPOSIT_DAYS } from './sessions.ts'

export interface SendInit extends CoreResult {
  /** Names this initiate on both sides. */
  readonly eph: Uint8Array
  /** The initial before its outer seal: `reseal_initial` sends it again. */
  readonly inner: Uint8Array
  readonly oneTimeId: number | undefined
  readonly peer_dh: Uint8Array
  /** Empty when the peer has none. */
  readonly peer_pq: Uint8Array
  readonly peer_pq_gen: number
  readonly peer_sign: Uint8Array
  readonly prekeyId: number
  readonly request: Uint8Array
  readonly session: Uint8Array
}

export interface InitResult extends CoreResult {
  readonly initial: Uint8Array
  readonly message: Uint8Array
  readonly session: Uint8Array
}

const plain = (text: Uint8Array): First => ({ text, ext: NOTHING, route: NOTHING, epoch: 0, useOneTime: true })

const sealFor = (peer: Bundle): Receiver =>
  ({ dh: peer.agreement, pq: peer.pq?.key ?? NOTHING, pqGeneration: peer.pq?.generation ?? 0 })

interface Queue {
  id: Uint8Array
  token: Uint8Array
  requireWork: boolean
}

function layInQueue({ id, token, requireWork }: Queue, inner: Uint8Array, to: Receiver): Uint8Array {
  const envelope = seal(id, inner, to)
  // Found after some 16,000 tries: about 10 ms, short enough for a phone's main thread.
  const work = requireWork ? grind(queueWork(envelope, sha256), QUEUE_WORK_BITS, 0, 2 ** 32) : undefined
  return encodeRequest({ kind: 'DepositQueue', token, work, envelope })
}

function initiate(
  account: Uint8Array, expected: Uint8Array, bundle: Uint8Array, first: First,
  lay: (inner: Uint8Array, to: Receiver) => Uint8Array,
): SendInit {
  const peer = verifiedBundle(bundle, expected)
  const { initial, session } = begin(new Account(account), peer, first)
  const inner = writeContent(initial)
  const to = sealFor(peer)
  return result<SendInit>('SendInit', {
    eph: initial.eph,
    inner,
    oneTimeId: initial.oneTimeId || undefined,
    peer_dh: to.dh.slice(),
    peer_pq: to.pq.slice(),
    peer_pq_gen: to.pqGeneration,
    peer_sign: peer.identity.slice(),
    prekeyId: peer.prekeyId,
    request: lay(inner, to),
    session,
  })
}

export function send_initiate_queue_ext(
  account: Uint8Array, expected_account: Uint8Array, peer_bundle: Uint8Array, queue_id: Uint8Array, write_token: Uint8Array,
  require_pow: boolean, plaintext: Uint8Array, ext: Uint8Array, my_route: Uint8Array, ep: number, use_otk: boolean,
): SendInit {
  const queue = { id: queue_id, token: write_token, requireWork: require_pow }
  const first = { text: plaintext, ext, route: my_route, epoch: ep, useOneTime: use_otk }
  return initiate(account, expected_account, peer_bundle, first, (inner, to) => layInQueue(queue, inner, to))
}

export function send_initiate_queue(
  account: Uint8Array, expected_account: Uint8Array, peer_bundle: Uint8Array, queue_id: Uint8Array, write_token: Uint8Array,
  require_pow: boolean, plaintext: Uint8Array,
): SendInit {
  const queue = { id: queue_id, token: write_token, requireWork: require_pow }
  return initiate(account, expected_account, peer_bundle, plain(plaintext), (inner, to) => layInQueue(queue, inner, to))
}

/** The older form, into the identity inbox, which relays have retired. */
export function send_initiate(
  account: Uint8Array, expected_account: Uint8Array, peer_bundle: Uint8Array, plaintext: Uint8Array,
): SendInit {
  return initiate(account, expected_account, peer_bundle, plain(plaintext), (inner, to) =>
    encodeRequest({ kind: 'Deposit', inbox: true, days: DEPOSIT_DAYS, envelope: seal(inboxId(expected_account, sha256), inner, to) }))
}

/** The bare agreement, without seal and deposit: `session_accept` takes both parts. */
export function session_initiate(
  account: Uint8Array, expected_account: Uint8Array, peer_bundle: Uint8Array, plaintext: Uint8Array,
): InitResult {
  const peer = verifiedBundle(peer_bundle, expected_account)
  const { initial, session } = begin(new Account(account), peer, plain(plaintext))
  return result<InitResult>('InitResult', {
    initial: writeContent({ ...initial, frame: NOTHING }), message: initial.frame, session,
  })
}

/** The same initiate and session in a new envelope, which neither relays nor the receiver take for a copy. */
export function reseal_initial(
  inner: Uint8Array, peer_dh: Uint8Array, peer_pq: Uint8Array, peer_pq_gen: number, queue_id: Uint8Array,
  write_token: Uint8Array, require_pow: boolean,
): Uint8Array {
  readInitial(inner)
  return layInQueue(
    { id: queue_id, token: write_token, requireWork: require_pow }, inner,
    { dh: peer_dh, pq: peer_pq, pqGeneration: peer_pq_gen },
  )
}

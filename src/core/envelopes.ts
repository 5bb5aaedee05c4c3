/** Envelope intake: what a relay handed out, taken apart step by step, nothing consumed before `env_accept`. */
import { bytesEq, gConcat, NOTHING } from '../base/bytes.ts'
import { boxOf, envelopeId } from '../wire/index.ts'
import { Account } from './accounts.ts'
import { accept, replyRoute } from './agreement.ts'
import { sha256, started } from './binding.ts'
import { besideDigest, readContent, readInitial, type Initial } from './contents.ts'
import type { BoxForm } from './key-schedule.ts'
import { directionOf, mailboxOf } from './mailboxes.ts'
import { result, type CoreResult } from './objects.ts'
import { sealedAt, unseal } from './seal.ts'
import { withSecrets } from './secrets.ts'

/** Nothing in it is proved, but `rq` when it is not empty, and the rest once the envelope's frame has opened. */
export interface Peek extends CoreResult {
  /** The same for every copy, whatever became of its tail. */
  readonly canonId: Uint8Array
  readonly eph: Uint8Array
  readonly ext: Uint8Array
  readonly kind: 'initial' | 'message'
  readonly otkId: number | undefined
  readonly prekeyId: number
  /** The sender's route (33 bytes) and epoch (4, little-endian). */
  readonly rq: Uint8Array
  readonly sender: Uint8Array
  readonly tailAware: boolean
}

export interface RecvInit extends CoreResult {
  /** Without the one-time prekey that was used: takes the place of the account at once. */
  readonly account: Uint8Array
  readonly eph: Uint8Array
  readonly ext: Uint8Array
  readonly frame: Uint8Array
  readonly peer_dh: Uint8Array
  readonly peer_pq: Uint8Array
  readonly peer_pq_gen: number
  readonly peer_sign: Uint8Array
  readonly plaintext: Uint8Array
  readonly session: Uint8Array
}

export interface EnvMsg extends CoreResult {
  /** To be acted on only once `message` has opened: it vouches for all the rest. */
  readonly ext: Uint8Array
  readonly message: Uint8Array
  readonly refreshGen: number
  readonly refreshKey: Uint8Array
}

export interface AcceptResult extends CoreResult {
  readonly account: Uint8Array
  readonly plaintext: Uint8Array
  readonly session: Uint8Array
}

export function env_id(envelope: Uint8Array): Uint8Array {
  sealedAt(envelope)
  return envelopeId(envelope, sha256)
}

export function env_peek(account: Uint8Array, envelope: Uint8Array): Peek {
  const own = new Account(account)
  const { content, canonical } = unseal(own, envelope)
  const inside = readContent(content)
  const initial = inside.kind === 'Initial' ? inside : undefined
  return result<Peek>('Peek', {
    canonId: envelopeId(canonical, sha256),
    eph: initial ? initial.eph.slice() : NOTHING,
    ext: inside.ext.slice(),
    kind: initial ? 'initial' : 'message',
    otkId: initial?.oneTimeId || undefined,
    prekeyId: initial?.prekeyId ?? 0,
    rq: initial ? replyRoute(own, initial) : NOTHING,
    sender: inside.sender.slice(),
    // Whoever writes this envelope layout ends it in a tail.
    tailAware: true,
  })
}

const openInitial = (own: Account, envelope: Uint8Array): Initial => readInitial(unseal(own, envelope).content)

/** The account after an initial: the one-time prekey it used is gone for good. */
const used = (own: Account, { oneTimeId }: Initial): Uint8Array =>
  oneTimeId ? own.withoutOneTime(oneTimeId) : own.blob.slice()

export function env_accept(account: Uint8Array, envelope: Uint8Array): RecvInit {
  const own = new Account(account)
  const initial = openInitial(own, envelope)
  const { data, session } = accept(own, initial)
  return result<RecvInit>('RecvInit', {
    account: used(own, initial),
    eph: initial.eph.slice(),
    ext: initial.ext.slice(),
    frame: initial.frame.slice(),
    peer_dh: initial.agreement.slice(),
    peer_pq: initial.pq?.key.slice() ?? NOTHING,
    peer_pq_gen: initial.pq?.generation ?? 0,
    peer_sign: initial.sender.slice(),
    plaintext: data,
    session,
  })
}

export function env_message(account: Uint8Array, envelope: Uint8Array): EnvMsg {
  const inside = readContent(unseal(new Account(account), envelope).content)
  if (inside.kind !== 'Message') throw new Error('core: not a session envelope')
  return result<EnvMsg>('EnvMsg', {
    ext: inside.ext.slice(),
    message: gConcat(inside.frame, besideDigest(boxOf(envelope), inside)),
    refreshGen: inside.refresh?.generation ?? 0,
    refreshKey: inside.refresh?.key.slice() ?? NOTHING,
  })
}

/** For a carrier of an initiate whose session is held already. */
export const env_initial_frame = (account: Uint8Array, envelope: Uint8Array): Uint8Array =>
  openInitial(new Account(account), envelope).frame.slice()

/** The poll windows are far smaller: a larger count is a mistake and must not hold up the page. */
const MAX_WINDOW = 4096

function counterIn(
  form: BoxForm, session: Uint8Array, peerSign: Uint8Array, mySign: Uint8Array, from: number, count: number, envelope: Uint8Array,
): number {
  started()
  return withSecrets((keep) => {
    try {
      const direction = directionOf(session, form, peerSign, mySign)
      keep(direction.secret)
      for (let n = from; n < from + Math.min(count, MAX_WINDOW); n++) {
        const { id, seed } = mailboxOf(direction, n)
        keep(seed)
        if (bytesEq(id, boxOf(envelope))) return n
      }
    } catch {
      // Bytes that are no session match nothing.
    }
    return -1
  })
}

export function env_counter_in_window(
  session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, from: number, count: number, env: Uint8Array,
): number {
  return counterIn('deposit', session, peer_sign, my_sign, from, count, env)
}

export function env_counter_in_window_v2(
  session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, from: number, count: number, env: Uint8Array,
): number {
  return counterIn('mail', session, peer_sign, my_sign, from, count, env)
}

export function session_accept(account: Uint8Array, initial: Uint8Array, message: Uint8Array): AcceptResult {
  const own = new Account(account)
  const whole = { ...readInitial(initial), frame: message }
  const { data, session } = accept(own, whole)
  return result<AcceptResult>('AcceptResult', { account: used(own, whole), plaintext: data, session })
}

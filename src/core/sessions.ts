/** Established sessions: sealing one frame into a ready deposit, opening one, and what the client asks of a session. */
import { gConcat, NOTHING } from '../base/bytes.ts'
import { encodeRequest } from '../wire/index.ts'
import { started } from './binding.ts'
import { besideDigest, FRAME_EXT_LENGTH, padExt, writeContent, type Message } from './contents.ts'
import { bellTag, sessionId, type BoxForm } from './key-schedule.ts'
import { kit, layFrame, type WaitingFrame } from './mail-frames.ts'
import { directionOf, mailboxOf, type Mailbox } from './mailboxes.ts'
import { result, type CoreResult } from './objects.ts'
import { openNext, sealNext, seedOf, withoutSkipped, type Moved } from './ratchet.ts'
import { receiverNow, seal, type Receiver } from './seal.ts'
import { withSecrets, type Keep } from './secrets.ts'

/** Relays keep a deposit of the first form that long. */
export const DEPOSIT_DAYS = 365

export interface SendMsg extends CoreResult {
  /** Delivery v2 only: what the vault keeps of the frame while it waits. `mail2_frame_req` makes each attempt from it. */
  readonly kit2: Uint8Array
  readonly legacyRequest: Uint8Array
  /** My post-quantum key rode along. */
  readonly refreshed: boolean
  readonly request: Uint8Array
  /** Takes the place of the session at once: two seals from one state spend one key twice. */
  readonly session: Uint8Array
  readonly usedHybrid: boolean
}

export interface CryptResult extends CoreResult {
  readonly data: Uint8Array
  readonly session: Uint8Array
}

let deliveryV2 = false

/** Whether frames leave as mail of delivery v2 or as deposits of the first form. Set once, before any is sealed. */
export function set_delivery_v2(on: boolean): void {
  started()
  deliveryV2 = on
}
export function delivery_v2(): boolean {
  started()
  return deliveryV2
}

interface Outgoing {
  session: Uint8Array
  peerSign: Uint8Array
  mySign: Uint8Array
  text: Uint8Array
  counter: bigint
  to: Receiver
  nowMs: number
  ext: Uint8Array
  /** My post-quantum key, when it is its turn. */
  refresh: { key: Uint8Array; generation: number } | undefined
  bellKey: Uint8Array | undefined
  /** Also into the one mailbox of sessions from before each frame had its own. */
  legacy: boolean
}

function sealFrame(out: Outgoing): SendMsg {
  const { to, nowMs } = out
  return withSecrets((keep) => {
    const mailbox = (form: BoxForm, counter: bigint) => mailboxToPeer(out, form, counter, keep)
    // A key without its generation would make the peer seal what I cannot open.
    const refresh = out.refresh?.key.length && out.refresh.generation ? out.refresh : undefined
    const message: Message = { kind: 'Message', sender: out.mySign, ext: padExt(out.ext, FRAME_EXT_LENGTH), refresh, frame: NOTHING }
    const sealFor = (box: Uint8Array) => {
      const { data: frame, session } = sealNext(out.session, out.text, besideDigest(box, message))
      return { content: writeContent({ ...message, frame }), session }
    }
    const deposit = (box: Uint8Array, content: Uint8Array, receiver: Receiver, bell?: Uint8Array) =>
      encodeRequest({ kind: 'Deposit', inbox: false, days: DEPOSIT_DAYS, envelope: seal(box, content, receiver, bell) })

    const hybrid = to.pq.length > 0
    const { id, key, seed } = mailbox(deliveryV2 ? 'mail' : 'deposit', out.counter)
    const { content, session } = sealFor(id)
    /** The same frame number, so that the receiver takes one of the two. */
    const copy = () => {
      const box = mailbox('constant', 0n).id
      return deposit(box, sealFor(box).content, { ...to, pq: NOTHING })
    }
    const bell = out.bellKey && bellTag(out.bellKey, id)
    const waiting: WaitingFrame = { mailboxSeed: seed, peerDh: to.dh, content, bell, hybrid }
    return result<SendMsg>('SendMsg', {
      kit2: deliveryV2 ? kit.write(waiting) : NOTHING,
      legacyRequest: out.legacy ? copy() : NOTHING,
      refreshed: !!refresh,
      request: deliveryV2 ? layFrame(waiting, to, nowMs, key) : deposit(id, content, to, bell),
      session,
      usedHybrid: hybrid,
    })
  })
}

function mailboxToPeer({ session, mySign, peerSign }: Outgoing, form: BoxForm, counter: bigint, keep: Keep): Mailbox {
  const direction = directionOf(session, form, mySign, peerSign)
  keep(direction.secret)
  const mailbox = mailboxOf(direction, counter)
  keep(mailbox.seed)
  return mailbox
}

export function send_message_ext(
  session: Uint8Array, peer_sign: Uint8Array, peer_dh: Uint8Array, my_sign: Uint8Array, plaintext: Uint8Array, ctr: bigint,
  peer_pq: Uint8Array, peer_pq_gen: number, peer_pq_learned_ms: number, now_ms: number, my_pq_gen: number, my_pq: Uint8Array,
  refresh: boolean, ext: Uint8Array, bell?: Uint8Array,
): SendMsg {
  return sealFrame({
    session, peerSign: peer_sign, mySign: my_sign, text: plaintext, counter: ctr, nowMs: now_ms, ext, bellKey: bell, legacy: false,
    to: receiverNow(peer_dh, peer_pq, peer_pq_gen, peer_pq_learned_ms, now_ms),
    refresh: refresh ? { key: my_pq, generation: my_pq_gen } : undefined,
  })
}

export function send_message(
  session: Uint8Array, peer_sign: Uint8Array, peer_dh: Uint8Array, my_sign: Uint8Array, plaintext: Uint8Array, ctr: bigint,
  legacy: boolean, peer_pq: Uint8Array, peer_pq_gen: number, peer_pq_learned_ms: number, now_ms: number, my_pq_gen: number,
  my_pq: Uint8Array, refresh: boolean, bell?: Uint8Array,
): SendMsg {
  return sealFrame({
    session, peerSign: peer_sign, mySign: my_sign, text: plaintext, counter: ctr, nowMs: now_ms, ext: NOTHING, bellKey: bell, legacy,
    to: receiverNow(peer_dh, peer_pq, peer_pq_gen, peer_pq_learned_ms, now_ms),
    refresh: refresh ? { key: my_pq, generation: my_pq_gen } : undefined,
  })
}

const moved = ({ data, session }: Moved): CryptResult => result<CryptResult>('CryptResult', { data, session })

/** Behind a frame, its reader finds the digest of what came beside it; here nothing does. */
const ALONE = new Uint8Array(32)

export function session_encrypt(session: Uint8Array, plaintext: Uint8Array): CryptResult {
  const { data, session: next } = sealNext(session, plaintext, ALONE)
  return moved({ data: gConcat(data, ALONE), session: next })
}

/** Takes what `env_message` gives. Each frame opens once. When it fails, the session that was passed in stays good. */
export const session_decrypt = (session: Uint8Array, message: Uint8Array): CryptResult =>
  moved(openNext(session, message.subarray(0, -ALONE.length), message.subarray(-ALONE.length)))

/** Both sides have the same, for as long as the session lives; a replayed initial gives it again. */
export const session_seed = (session: Uint8Array): Uint8Array => seedOf(session).slice()

export const session_sid = (session: Uint8Array): Uint8Array => sessionId(seedOf(session))

/** Where the peer lays its frame number `n` under delivery v2. */
export function session_recv_mailbox(session: Uint8Array, peer_sign: Uint8Array, my_sign: Uint8Array, n: number): Uint8Array {
  return withSecrets((keep) => {
    const direction = directionOf(session, 'mail', peer_sign, my_sign)
    keep(direction.secret)
    const { id, seed } = mailboxOf(direction, n)
    keep(seed)
    return id
  })
}

/** Gives up the frames that are still missing, so that a flood of gaps cannot fill the vault. */
export const session_clear_skipped = (session: Uint8Array): Uint8Array => withoutSkipped(session)

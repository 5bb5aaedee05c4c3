/** Delivery v2 frames: the deposit of a queued frame at each attempt, cover deposits, and what relays answer. */
import { NOTHING } from '../base/bytes.ts'
import {
  bytes, dayOf, decodeRequest, decodeResponse, encodeRequest, fixed, flag, MAIL_REFUSAL, mailId, MAX_ENVELOPE, optional,
  readEnvV2, record, WireError, writeEnvV2, type MailAnswer, type RequestOf, type ValueOf,
} from '../wire/index.ts'
import {
  ed25519Public, ed25519Sign, KEM_SEED_LENGTH, kemPublic, randomBytes, randomFraction, sha256, started, x25519Public,
} from './binding.ts'
import { blob } from './blobs.ts'
import { FRAME_EXT_LENGTH, readContent, writeContent } from './contents.ts'
import { ackKey } from './key-schedule.ts'
import { result, type CoreResult } from './objects.ts'
import { FRAME_OVERHEAD } from './ratchet.ts'
import { receiverNow, seal, type Receiver } from './seal.ts'

/**
 * A frame for a mailbox of the mail form: all that a new envelope of it needs, without another step of the ratchet. The
 * client keeps it while the frame waits. Secret, since it can sign for the mailbox.
 */
const layout = record({
  mailboxSeed: fixed(32),
  peerDh: fixed(32),
  content: bytes(MAX_ENVELOPE),
  /** With a bell tag the envelope rings. */
  bell: optional(fixed(16)),
  /** How it was sealed first: it never goes with less, unless the caller allows it. */
  hybrid: flag,
})
export type WaitingFrame = ValueOf<typeof layout>
export const kit = blob('frame kit', layout)

/** Relays take dates from seven days ago to today. */
const OLDEST_DAYS = 7
/** Never today: with a clock slightly ahead that would be tomorrow around midnight. Never so old that a retry runs out soon. */
const drawDay = (nowMs: number): number => dayOf(nowMs) - 1 - Math.floor(randomFraction() * 3)

/** The request that lays a frame into its mailbox, in an envelope made for this call. */
export function layFrame(
  { mailboxSeed, content, bell }: WaitingFrame, to: Receiver, nowMs: number, depositKey = ed25519Public(mailboxSeed),
): Uint8Array {
  const { frame } = readContent(content)
  const envelope = writeEnvV2({
    depositKey,
    day: drawDay(nowMs),
    ackTag: sha256(ackKey(frame)).slice(0, 16),
    envelope: seal(mailId(depositKey, sha256), content, to, bell),
  }, (statement) => ed25519Sign(mailboxSeed, depositKey, statement))
  return encodeRequest({ kind: 'Mail', mail: { kind: 'Deposit', envelope } })
}

/** Whether relays still take the envelope of an earlier attempt. */
function stillTaken(request: Uint8Array, nowMs: number): boolean {
  if (!request.length) return false
  try {
    const { kind, mail } = decodeRequest(request) as RequestOf<'Mail'>
    if (kind !== 'Mail' || mail.kind !== 'Deposit') return false
    const age = dayOf(nowMs) - readEnvV2(mail.envelope).day
    return age >= 0 && age <= OLDEST_DAYS
  } catch (error) {
    if (error instanceof WireError) return false
    throw error
  }
}

export function mail2_frame_req(
  waiting: Uint8Array, cached: Uint8Array, peer_pq: Uint8Array, peer_pq_gen: number, peer_pq_learned_ms: number, now_ms: number,
  classical_ok: boolean,
): Uint8Array {
  const frame = kit.read(waiting)
  if (stillTaken(cached, now_ms)) return cached.slice()
  const to = receiverNow(frame.peerDh, peer_pq, peer_pq_gen, peer_pq_learned_ms, now_ms)
  // The caller looks for "pq stale" and first tries to learn a fresh key.
  if (frame.hybrid && !to.pq.length && !classical_ok) throw new Error('core: pq stale')
  return layFrame(frame, to, now_ms)
}

/** The smallest inner payload, which most frames have. */
const COVER_TEXT = 128

/** Made like a frame, with keys that nobody holds: a relay that could tell the two apart would have broken the seal. */
export function mail2_cover_deposit(
  now_ms: number, peer_pq_gen: number, peer_has_pq: boolean, peer_pq_learned_ms: number,
): Uint8Array {
  const pq = peer_has_pq ? kemPublic(randomBytes(KEM_SEED_LENGTH)) : NOTHING
  const to = receiverNow(x25519Public(randomBytes(32)), pq, peer_pq_gen, peer_pq_learned_ms, now_ms)
  const content = writeContent({
    kind: 'Message', sender: randomBytes(32), ext: new Uint8Array(FRAME_EXT_LENGTH), refresh: undefined,
    frame: randomBytes(FRAME_OVERHEAD + COVER_TEXT),
  })
  return layFrame({ mailboxSeed: randomBytes(32), peerDh: to.dh, content, bell: undefined, hybrid: peer_has_pq }, to, now_ms)
}

function mailAnswer(answer: Uint8Array): MailAnswer | undefined {
  started()
  try {
    const response = decodeResponse(answer)
    return response.kind === 'Mail' ? response.mail : undefined
  } catch {
    return undefined
  }
}

export interface Mail2Fetched extends CoreResult {
  /** The relay named a retention; anything else but a fetch answer gives an empty result. */
  readonly isFetch2: boolean
  readonly keepD: number
  readonly left: boolean
  readonly len: number
  readonly is_empty: boolean
  /** As the envelope intake takes it. */
  get(i: number): Uint8Array | undefined
  /** As the relay keeps it: for acknowledgements. */
  raw(i: number): Uint8Array | undefined
}

/** One damaged envelope does not cost the others: it alone reads as nothing. */
function wrapped(env2: Uint8Array | undefined): Uint8Array | undefined {
  if (!env2) return undefined
  try {
    return readEnvV2(env2).envelope.slice()
  } catch {
    return undefined
  }
}

export function mail2_fetch(resp: Uint8Array): Mail2Fetched {
  const answer = mailAnswer(resp)
  const fetched = answer?.kind === 'Fetched' ? answer : undefined
  const envelopes = fetched?.envelopes.map((envelope) => envelope.slice()) ?? []
  return result<Mail2Fetched>('Mail2Fetched', {
    isFetch2: !!fetched,
    keepD: fetched?.keepDays ?? 0,
    left: fetched?.left ?? false,
    len: envelopes.length,
    is_empty: !envelopes.length,
    get: (i) => wrapped(envelopes[i]),
    raw: (i) => envelopes[i]?.slice(),
  })
}

const FETCH2 = 0x10000
const NO_MAIL_ANSWER = -1

export function mail2_answer(pt: Uint8Array): number {
  const answer = mailAnswer(pt)
  switch (answer?.kind) {
    case undefined: return NO_MAIL_ANSWER
    case 'Ok': return 0
    // A refusal without a code must not read as success.
    case 'Refused': return answer.code || MAIL_REFUSAL.malformed
    case 'Fetched':
    case 'Read': return FETCH2
    default: return answer satisfies never
  }
}

/** Two people who write to each other, for tests: what the client would keep, and nothing of its rules. */
import { NOTHING } from '../base/bytes.ts'
import { decodeRequest, readEnvV2, type RequestOf } from '../wire/index.ts'
import { account_new, account_sign, queueOf, Account } from './accounts.ts'
import { account_bundle } from './bundles.ts'
import { env_accept, env_message } from './envelopes.ts'
import { send_initiate_queue_ext } from './initials.ts'
import { send_message_ext, session_decrypt } from './sessions.ts'

export { NOTHING }
/**
 * Noon UTC on 15 January, as months count from 0. `write` takes it as its clock unless told
 * otherwise, which keeps tests apart from the real time.
 */
export const NOW = Date.UTC(2026, 0, 15, 12)

/**
 * The byte arrays are states that the helpers replace with what the core returns. Until `initiate`
 * or `accept` has run, `session` is empty and `peer` is absent. `counter` is the number of the
 * next message that `write` sends.
 */
export interface Person {
  account: Uint8Array
  sign: Uint8Array
  queue: { id: Uint8Array; token: Uint8Array }
  session: Uint8Array
  counter: number
  peer?: Peer
}
export interface Peer {
  sign: Uint8Array
  dh: Uint8Array
  pq: Uint8Array
  pqGen: number
}

export function person(): Person {
  const account = account_new()
  return { account, sign: account_sign(account), queue: queueOf(new Account(account), 0n), session: NOTHING, counter: 0 }
}

/** The envelope that a deposit lays somewhere, in the form in which the intake takes it. */
export function envelopeOf(request: Uint8Array): Uint8Array {
  // The cast checks nothing: the caller must pass one of these three kinds. The first two carry
  // the envelope directly, a `Mail` carries it inside another one that has to be read first.
  const decoded = decodeRequest(request) as RequestOf<'Deposit' | 'DepositQueue' | 'Mail'>
  if (decoded.kind !== 'Mail') return decoded.envelope.slice()
  return readEnvV2(env2Of(request)).envelope.slice()
}
export function env2Of(request: Uint8Array): Uint8Array {
  const { mail } = decodeRequest(request) as RequestOf<'Mail'>
  if (mail.kind !== 'Deposit') throw new Error('not a deposit')
  return mail.envelope.slice()
}

interface FirstOptions {
  bundle?: Uint8Array
  ext?: Uint8Array
  route?: Uint8Array
  epoch?: number
  oneTime?: boolean
  work?: boolean
}

/**
 * Changes `from` alone. `to` lends its keys and queue and has no session until `accept` is given
 * the envelope from the returned request. Without a `bundle` in the options, one is made from the
 * account that `to` has at that moment.
 */
export function initiate(from: Person, to: Person, text: Uint8Array, options: FirstOptions = {}) {
  const { bundle = account_bundle(to.account), ext = NOTHING, route = NOTHING, epoch = 7, oneTime = true, work = false } = options
  const sent = send_initiate_queue_ext(
    from.account, to.sign, bundle, to.queue.id, to.queue.token, work, text, ext, route, epoch, oneTime,
  )
  from.session = sent.session
  from.counter = 0
  from.peer = { sign: sent.peer_sign, dh: sent.peer_dh, pq: sent.peer_pq, pqGen: sent.peer_pq_gen }
  return sent
}

/**
 * `env_accept` comes before the assignments, so a throw leaves the person as before. The account
 * is replaced along with the session; later calls must work from the new one.
 */
export function accept(to: Person, envelope: Uint8Array): Uint8Array {
  const got = env_accept(to.account, envelope)
  to.account = got.account
  to.session = got.session
  to.counter = 0
  to.peer = { sign: got.peer_sign, dh: got.peer_dh, pq: got.peer_pq, pqGen: got.peer_pq_gen }
  return got.plaintext
}

/** Two people with a session, both able to write. */
export function acquainted(): [Person, Person] {
  const [a, b] = [person(), person()]
  accept(b, envelopeOf(initiate(a, b, new Uint8Array(128)).request))
  return [a, b]
}

interface FrameOptions {
  ext?: Uint8Array
  bell?: Uint8Array
  learned?: number
  now?: number
  refresh?: { gen: number; key: Uint8Array }
  pq?: Uint8Array
}

/**
 * Needs a `peer`, so `initiate` or `accept` must have run for this person. Session and counter
 * move on together, and only once the message is made. Without `refresh`, generation 0, an empty
 * key and false are passed in its place.
 */
export function write(from: Person, text: Uint8Array, options: FrameOptions = {}) {
  const { ext = NOTHING, bell, now = NOW, learned = now, refresh, pq = from.peer!.pq } = options
  const { sign, dh, pqGen } = from.peer!
  const sent = send_message_ext(
    from.session, sign, dh, from.sign, text, BigInt(from.counter), pq, pqGen, learned, now,
    refresh?.gen ?? 0, refresh?.key ?? NOTHING, !!refresh, ext, bell,
  )
  from.session = sent.session
  from.counter++
  return sent
}

/** Throws when the frame does not open; the reader then keeps his session. */
export function read(to: Person, envelope: Uint8Array): Uint8Array {
  // The account opens the envelope, then the session opens the message inside. Reading leaves
  // `counter` alone, as that numbers only what this person sends.
  const opened = session_decrypt(to.session, env_message(to.account, envelope).message)
  to.session = opened.session
  return opened.data
}

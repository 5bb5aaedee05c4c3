/** First contact as both sides compute it: PQXDH, and the reply route that a receiver can trust before it accepts. */
import { gConcat, NOTHING, u32le } from '../base/bytes.ts'
import { agreementStatement, type Bundle } from '../wire/index.ts'
import type { Account } from './accounts.ts'
import {
  ed25519Verify, kemDecapsulate, kemEncapsulate, kemPublic, randomBytes, sameSecret, x25519, x25519Public,
} from './binding.ts'
import { INITIAL_EXT_LENGTH, padExt, readExt, writeContent, writeExt, type Initial } from './contents.ts'
import { agreementKeys, partiesDigest, routeTag } from './key-schedule.ts'
import { beginSession, joinSession, sealNext, type Moved } from './ratchet.ts'
import { withSecrets } from './secrets.ts'

/** The record that only the core writes: a route, an epoch and the tag over both. */
const RQ = 4
const ROUTE_LENGTH = 33
const RQ_LENGTH = ROUTE_LENGTH + 4
const TAG_LENGTH = 16

/** What the frames of the session vouch for: the initial without its frame. */
const digestOf = (initial: Initial, receiver: { identity: Uint8Array; agreement: Uint8Array }): Uint8Array =>
  partiesDigest(receiver.identity, receiver.agreement, writeContent({ ...initial, frame: NOTHING }))

export interface First {
  text: Uint8Array
  /** Session-control records; a reply route among them is replaced. */
  ext: Uint8Array
  /** 33 bytes, or anything else for none. */
  route: Uint8Array
  epoch: number
  useOneTime: boolean
}

/** `peer` must have been verified. */
export function begin(own: Account, peer: Bundle, first: First): { initial: Initial; session: Uint8Array } {
  return withSecrets((keep) => {
    const secret = keep(randomBytes(32))
    const eph = x25519Public(secret)
    const oneTime = first.useOneTime && peer.oneTime?.id ? peer.oneTime : undefined
    const kem = peer.pq && kemEncapsulate(peer.pq.key)
    const { root, seed } = agreementKeys([
      keep(x25519(own.agreementSecret, peer.prekey)),
      keep(x25519(secret, peer.agreement)),
      keep(x25519(secret, peer.prekey)),
      ...(oneTime ? [keep(x25519(secret, oneTime.key))] : []),
      ...(kem ? [keep(kem.shared)] : []),
    ], keep)

    const records = readExt(first.ext).filter(({ type }) => type !== RQ)
    if (first.route.length === ROUTE_LENGTH) {
      const route = gConcat(first.route, u32le(first.epoch))
      const shared = keep(x25519(own.agreementSecret, peer.agreement))
      records.push({ type: RQ, value: gConcat(route, routeTag(shared, own.identity, peer.identity, eph, route)) })
    }
    const initial: Initial = {
      kind: 'Initial',
      sender: own.identity,
      agreement: own.agreement,
      agreementSignature: own.agreementSignature,
      eph,
      prekeyId: peer.prekeyId,
      oneTimeId: oneTime?.id ?? 0,
      kem: kem && { generation: peer.pq!.generation, ciphertext: kem.ciphertext },
      pq: { generation: own.current.id, key: kemPublic(own.current.pqSeed) },
      ext: padExt(writeExt(records), INITIAL_EXT_LENGTH),
      frame: NOTHING,
    }
    const started = keep(beginSession({ root, seed, parties: digestOf(initial, peer), peer: peer.identity }, peer.prekey))
    const { data: frame, session } = sealNext(started, first.text)
    return { initial: { ...initial, frame }, session }
  })
}

/** Throws when a key that the initial names is gone, a signature fails, or the first frame does not open. */
export function accept(own: Account, initial: Initial): Moved {
  if (!vouchedFor(initial)) throw new Error('core: the initial is not signed by its sender')
  const prekey = own.prekey(initial.prekeyId)
  const oneTime = initial.oneTimeId ? own.oneTime(initial.oneTimeId) : undefined
  const pqSeed = initial.kem && own.prekey(initial.kem.generation)?.pqSeed
  if (!prekey || (initial.oneTimeId && !oneTime) || (initial.kem && !pqSeed)) {
    throw new Error('core: the initial uses a key that is gone')
  }
  return withSecrets((keep) => {
    const keys = agreementKeys([
      keep(x25519(prekey.secret, initial.agreement)),
      keep(x25519(own.agreementSecret, initial.eph)),
      keep(x25519(prekey.secret, initial.eph)),
      ...(oneTime ? [keep(x25519(oneTime.secret, initial.eph))] : []),
      ...(initial.kem ? [keep(kemDecapsulate(pqSeed!, initial.kem.ciphertext))] : []),
    ], keep)
    return joinSession({ ...keys, parties: digestOf(initial, own), peer: initial.sender }, prekey, initial.frame)
  })
}

/** Whether the identity that the initial names has signed its agreement key. Proves nothing about who sent it. */
const vouchedFor = (initial: Initial): boolean =>
  ed25519Verify(initial.sender, initial.agreementSignature, agreementStatement(initial))

/** The sender's route and epoch, 37 bytes, when only the sender or this account can have written them; else empty. */
export function replyRoute(own: Account, initial: Initial): Uint8Array {
  const value = readExt(initial.ext).find(({ type }) => type === RQ)?.value
  if (value?.length !== RQ_LENGTH + TAG_LENGTH || !vouchedFor(initial)) return NOTHING
  const route = value.subarray(0, RQ_LENGTH)
  return withSecrets((keep) => {
    const shared = keep(x25519(own.agreementSecret, initial.agreement))
    const tag = routeTag(shared, initial.sender, own.identity, initial.eph, route)
    return sameSecret(tag, value.subarray(RQ_LENGTH)) ? route.slice() : NOTHING
  })
}

/**
 * Session mailboxes: one for every frame, known to the two parties only. Both derive its key from the session, so the
 * sender can sign what it lays in, and the receiver can prove its right to empty it.
 */
import { mailboxId, mailId } from '../wire/index.ts'
import { ed25519Public, sha256 } from './binding.ts'
import { boxSeed, directionSecret, type BoxForm } from './key-schedule.ts'
import { seedOf } from './ratchet.ts'

/** The mailboxes of the frames from one party to the other. `secret` is the caller's to wipe. */
export interface Direction {
  readonly form: BoxForm
  readonly secret: Uint8Array
}

export interface Mailbox {
  readonly id: Uint8Array
  /** Ed25519: the id follows from it. */
  readonly key: Uint8Array
  /** The secret half of `key`: the caller's to wipe. */
  readonly seed: Uint8Array
}

/** Reads the session once for any number of mailboxes. */
export function directionOf(session: Uint8Array, form: BoxForm, senderSign: Uint8Array, receiverSign: Uint8Array): Direction {
  return { form, secret: directionSecret(seedOf(session), form, senderSign, receiverSign) }
}

export function mailboxOf({ form, secret }: Direction, counter: number | bigint): Mailbox {
  const seed = boxSeed(secret, counter)
  const key = ed25519Public(seed)
  return { id: form === 'mail' ? mailId(key, sha256) : mailboxId(key, sha256), key, seed }
}

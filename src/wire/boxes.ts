/**
 * Ids of the boxes that hold envelopes: delivery queues and mailboxes. Each is the head of a hash over the Ed25519 key
 * that proves the right to empty the box, so whoever shows that key and a signature by it needs no account at the relay.
 */
import type { Hash } from './parts.ts'
import { label, type Purpose } from './statements.ts'

const idFrom = (purpose: Purpose, key: Uint8Array, hash: Hash) => hash(label(purpose), key).slice(0, 16)

/** A delivery queue: first contacts. */
export const queueId = (key: Uint8Array, hash: Hash): Uint8Array => idFrom('QueueId', key, hash)
/** A session mailbox of the first form. */
export const mailboxId = (key: Uint8Array, hash: Hash): Uint8Array => idFrom('MailboxId', key, hash)
/** The retired inbox of an account. */
export const inboxId = (identity: Uint8Array, hash: Hash): Uint8Array => idFrom('InboxId', identity, hash)

/**
 * A mailbox of the mail form. Its first bit says who may lay envelopes into it. Clear, a session: the holder of the very
 * key behind the id. Set, a file: every reader holds that key, so deposits are signed with another one, which the first
 * envelope shows.
 */
export function mailId(key: Uint8Array, of: 'session' | 'file', hash: Hash): Uint8Array {
  const id = idFrom('MailId', key, hash)
  id[0] = (id[0]! & 0x7f) | (of === 'file' ? 0x80 : 0)
  return id
}
export const isFileMail = (mailId: Uint8Array): boolean => mailId[0]! >= 0x80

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
 * A mailbox of the mail form. The first bit of its id says whose it is. Clear, a session's: who holds the key behind the id
 * may lay envelopes into it and empty it.
 */
export function mailId(key: Uint8Array, hash: Hash): Uint8Array {
  const id = idFrom('MailId', key, hash)
  id[0]! &= 0x7f
  return id
}

/**
 * Set, a file's: every reader holds one key, and only the sender the one that lays envelopes. The id follows from both, so
 * no reader can take the mailbox at a relay that has nothing of the file yet.
 */
export function fileMailId(readerTag: Uint8Array, depositKey: Uint8Array, hash: Hash): Uint8Array {
  const id = hash(label('FileMailId'), readerTag, depositKey).slice(0, 16)
  id[0]! |= 0x80
  return id
}
export const isFileMail = (mailId: Uint8Array): boolean => mailId[0]! >= 0x80

/** What every envelope of a file says of the readers' key: a relay checks the key that a reader shows against it. */
export const readerTag = (key: Uint8Array, hash: Hash): Uint8Array => hash(label('ReaderTag'), key).slice(0, 16)

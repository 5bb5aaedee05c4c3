/**
 * What is signed, hashed or worked on where a relay can see it. Each purpose has a name of its own that ends in a zero
 * byte, so nothing made for one of them serves another.
 */
import { enc, gConcat } from '../base/bytes.ts'

const PURPOSES = [
  // Signed.
  'BundleAgreement', 'BundlePrekeys', 'PublishBundle', 'BundleInfo', 'ReplaceOneTime',
  'RegisterQueue', 'RegisterWake', 'DeleteQueue', 'FetchQueue', 'FetchInbox', 'FetchMailbox', 'Watch',
  'EnvV2', 'PurgeFeed', 'FeedItem', 'FeedHead',
  // Hashed.
  'QueueId', 'MailboxId', 'MailId', 'InboxId', 'MailRead', 'FileMailId', 'ReaderTag',
  'FeedId', 'FeedItemId', 'ConduitToken', 'ConduitId', 'LinkProof',
  // Worked on.
  'QueueWork', 'HoldWork', 'CallWork', 'FeedWork',
] as const
export type Purpose = (typeof PURPOSES)[number]

const labels = Object.fromEntries(PURPOSES.map((name) => [name, enc(`Zelna/v1/${name}\0`)])) as Record<Purpose, Uint8Array>

export const label = (purpose: Purpose): Uint8Array => labels[purpose]
export const statement = (purpose: Purpose, ...parts: Uint8Array[]): Uint8Array => gConcat(labels[purpose], ...parts)

/**
 * Builders of the requests that relays answer. None keeps or changes any state: a request that is built and not sent
 * costs nothing. `relay_pub` binds a request to one relay, every other one refuses it.
 */
import { encodeRequest, signedPart, type Request, type SignedRequest } from '../wire/index.ts'
import { Account, queueOf, type Queue } from './accounts.ts'
import { ed25519Sign, randomBytes, randomFraction } from './binding.ts'
import { publishRequest } from './bundles.ts'

/** Declares the role of a connection: an anonymous one is refused whatever names an account. */
export const req_hello = (anon: boolean): Uint8Array => encodeRequest({ kind: 'Hello', anonymous: anon })

/** Tells the leading x.y.z of `version` and nothing else of the build. `plat`: 0 undisclosed to 4 other desktop. */
export function req_version(version: string, plat: number): Uint8Array {
  const numbers = /^(\d+)\.(\d+)\.(\d+)/.exec(version)
  if (!numbers) throw new Error('core: version does not begin with x.y.z')
  if (!(plat >= 0 && plat <= 4)) throw new RangeError('core: unknown platform class')
  const [, major, minor, patch] = numbers.map(Number)
  return encodeRequest({ kind: 'Version', version: { major: major!, minor: minor!, patch: patch! }, platform: plat })
}

// The account and its prekeys, on the identity channel

export const req_publish = (account: Uint8Array): Uint8Array => publishRequest(new Account(account))

export const req_prekey_count = (account: Uint8Array): Uint8Array =>
  encodeRequest({ kind: 'PrekeyCount', account: new Account(account).identity })

/** For the own account; it alone is told which one-time keys are queued. */
export function req_bundle_info(account: Uint8Array): Uint8Array {
  const own = new Account(account)
  return byIdentity(own, { kind: 'BundleInfo', account: own.identity })
}

export const req_bundle_info_for = (sign: Uint8Array): Uint8Array => encodeRequest({ kind: 'BundleInfo', account: sign })

/** Takes the peer's identity key, not an account. Uses up one of the peer's one-time keys. */
export const req_fetch_bundle = (account: Uint8Array): Uint8Array => encodeRequest({ kind: 'FetchBundle', account })

/** `seq` must be above the last one the relay applied. */
export function req_replace_otks(account: Uint8Array, relay_pub: Uint8Array, seq: number | bigint): Uint8Array {
  const own = new Account(account)
  const oneTime = own.oneTimeKeys().map(({ id, publicKey }) => ({ id, key: publicKey }))
  return byIdentity(own, { kind: 'ReplaceOneTime', account: own.identity, sequence: Number(seq), oneTime }, relay_pub)
}

/** The identity inbox is retired: nothing is ever in it. */
export function req_fetch_mailbox(account: Uint8Array, relay_pub: Uint8Array, pad_to: number): Uint8Array {
  const own = new Account(account)
  return byIdentity(own, { kind: 'FetchInbox', account: own.identity, padTo: padTo(pad_to) }, relay_pub)
}

// Delivery queues, on the anonymous channel

export function req_register_queue(account: Uint8Array, label: bigint, require_pow: boolean, relay_pub: Uint8Array): Uint8Array {
  return byQueue(account, label, relay_pub, ({ id, key, token }) => ({ kind: 'RegisterQueue', id, key, token, requireWork: require_pow }))
}

export function req_register_wake(account: Uint8Array, label: bigint, wake_tag: Uint8Array, relay_pub: Uint8Array): Uint8Array {
  return byQueue(account, label, relay_pub, ({ id, key }) => ({ kind: 'RegisterWake', id, key, tag: wake_tag }))
}

export function req_delete_queue(account: Uint8Array, label: bigint, relay_pub: Uint8Array): Uint8Array {
  return byQueue(account, label, relay_pub, ({ id, key }) => ({ kind: 'DeleteQueue', id, key }))
}

export function req_fetch_queue(account: Uint8Array, label: bigint, relay_pub: Uint8Array, pad_to: number): Uint8Array {
  return byQueue(account, label, relay_pub, ({ id, key }) => ({ kind: 'FetchQueue', id, key, padTo: padTo(pad_to) }))
}

// Channels and releases: read by anybody, so nothing is signed

export const req_fetch_feed = (feed_id: Uint8Array, since: number, max: number): Uint8Array =>
  encodeRequest({ kind: 'FetchFeed', feed: feed_id, since, most: max })

export const req_feed_stats = (feed_id: Uint8Array): Uint8Array => encodeRequest({ kind: 'FeedStats', feed: feed_id })

export const req_feed_beacon = (feed_id: Uint8Array, epoch: number, tok: Uint8Array): Uint8Array =>
  encodeRequest({ kind: 'FeedBeacon', feed: feed_id, epoch, token: tok })

/** `have`: the id of the release the updater holds, empty for none. */
export const req_release_manifest = (have: Uint8Array): Uint8Array =>
  encodeRequest({ kind: 'ReleaseManifest', have: have.length ? have : new Uint8Array(16) })

export const req_release_chunk = (file: Uint8Array, idx: number): Uint8Array =>
  encodeRequest({ kind: 'ReleaseChunk', file, index: idx })

/**
 * Looks like a deposit to whoever watches the network; the relay drops it. A classical frame fills the smallest class
 * and a hybrid one the next, which is the usual one.
 */
export function req_cover_deposit(): Uint8Array {
  const envelope = randomBytes(randomFraction() < 0.8 ? 2000 : 256)
  return encodeRequest({ kind: 'Deposit', inbox: false, days: 0, envelope })
}

/** 0 asks for no padding and is left out. Callers join bits with `|`, which makes the highest one negative. */
export const padTo = (pad_to: number): number | undefined => pad_to >>> 0 || undefined

function sign(request: SignedRequest, seed: Uint8Array, key: Uint8Array, relay?: Uint8Array): Uint8Array {
  return encodeRequest({ ...request, signature: ed25519Sign(seed, key, signedPart(request, relay)) } as Request)
}

const byIdentity = (own: Account, request: SignedRequest, relay?: Uint8Array): Uint8Array =>
  sign(request, own.identitySeed, own.identity, relay)

function byQueue(account: Uint8Array, label: bigint, relay: Uint8Array, request: (queue: Queue) => SignedRequest): Uint8Array {
  const queue = queueOf(new Account(account), label)
  try {
    return sign(request(queue), queue.seed, queue.key, relay)
  } finally {
    queue.seed.fill(0)
  }
}

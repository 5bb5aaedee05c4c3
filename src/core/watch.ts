/**
 * What wakes a client that is not polling: watch sets for the shell's native watcher, and wake tags for web push.
 *
 * A watch entry is 49 bytes and a proof of 64 bytes for each relay it is built for:
 *   kind 1 (1 a delivery queue, 0 a session mailbox), key 32, expected tag 16, signatures
 */
import { encodeRequest, watchStatement, type RequestOf } from '../wire/index.ts'
import { Account, queueOf } from './accounts.ts'
import { ed25519Sign, hmacSha256, randomBytes } from './binding.ts'
import { bellTag } from './key-schedule.ts'
import { directionOf, mailboxOf, type Direction } from './mailboxes.ts'
import { fetch_decoy_key } from './multifetch.ts'
import { result, type CoreResult } from './objects.ts'
import { shuffled } from './shuffle.ts'

export interface WatchSet extends CoreResult {
  /** What each entry's deposits must end in to ring, 16 bytes an entry; zeros ring for every deposit. */
  readonly expect: Uint8Array
  /** The request for one relay of the list, its entries in the order of `expect`. */
  request(relay: number): Uint8Array
}

/** More than a relay takes, and what every client asks for: the number of a person's contacts does not show. */
const MOST_ENTRIES = 640
const MOST_WINDOW = 64
const PROOFS = 49
const ANY_DEPOSIT = new Uint8Array(16)

function relayKeys(relays: Uint8Array): Uint8Array[] {
  if (!relays.length || relays.length % 32) throw new RangeError('core: the relay list is no row of 32-byte keys')
  return Array.from({ length: relays.length / 32 }, (_, i) => relays.subarray(i * 32, i * 32 + 32))
}

const entrySize = (relays: number): number => PROOFS + 64 * relays

/** Writes one entry and wipes the seed behind its key. */
function writeEntry(
  to: Uint8Array, at: number, isQueue: boolean, { key, seed }: { key: Uint8Array; seed: Uint8Array }, tag: Uint8Array, relays: Uint8Array[],
): void {
  to[at] = isQueue ? 1 : 0
  to.set(key, at + 1)
  to.set(tag, at + 33)
  relays.forEach((relay, i) => to.set(ed25519Sign(seed, key, watchStatement(isQueue, key, relay)), at + PROOFS + i * 64))
  seed.fill(0)
}

/** Any deposit into the queue rings: somebody wants to talk. */
export function watch_queue(account: Uint8Array, label: bigint, relays: Uint8Array): Uint8Array {
  const keys = relayKeys(relays)
  const entry = new Uint8Array(entrySize(keys.length))
  writeEntry(entry, 0, true, queueOf(new Account(account), label), ANY_DEPOSIT, keys)
  return entry
}

/** The mailboxes of the peer's next frames. Only a frame sealed with the bell key rings. */
export function watch_window(
  session: Uint8Array, peerSign: Uint8Array, mySign: Uint8Array, from: number, count: number, bellKey: Uint8Array, relays: Uint8Array,
): Uint8Array {
  if (count > MOST_WINDOW) throw new RangeError(`core: a watch window covers at most ${MOST_WINDOW} frames`)
  return windowOf(directionOf(session, 'mail', peerSign, mySign), from, count, bellKey, relays)
}

/**
 * The very mailboxes that polls ask for as decoys, under the same numbers. Whoever holds a watch set against the polls, or
 * against another set, finds decoys in both, as he finds the mailboxes of a contact who never writes.
 */
export const watch_decoys_for = (account: Uint8Array, count: number, relays: Uint8Array): Uint8Array =>
  decoyWindow(fetch_decoy_key(account), count, relays)

/** Fresh ones each time. They give themselves away by leaving the set again. */
export const watch_decoys = (count: number, relays: Uint8Array): Uint8Array => decoyWindow(randomBytes(32), count, relays)

function decoyWindow(decoyKey: Uint8Array, count: number, relays: Uint8Array): Uint8Array {
  if (count > MOST_ENTRIES) throw new RangeError(`core: a watch set has at most ${MOST_ENTRIES} entries`)
  return windowOf({ form: 'mail', secret: decoyKey }, 0, count, decoyKey, relays)
}

/** Wipes the secret of the direction. */
function windowOf(direction: Direction, from: number, count: number, bellKey: Uint8Array, relays: Uint8Array): Uint8Array {
  try {
    const keys = relayKeys(relays)
    const size = entrySize(keys.length)
    const entries = new Uint8Array(count * size)
    for (let i = 0; i < count; i++) {
      const mailbox = mailboxOf(direction, from + i)
      writeEntry(entries, i * size, false, mailbox, bellTag(bellKey, mailbox.id), keys)
    }
    return entries
  } finally {
    direction.secret.fill(0)
  }
}

/** Shuffles whole entries into one order for all relays of the list they were built for. */
export function watch_set(entries: Uint8Array, relayCount: number): WatchSet {
  const size = entrySize(relayCount)
  const count = entries.length / size
  if (relayCount < 1 || !Number.isInteger(count) || count > MOST_ENTRIES) throw new RangeError('core: no row of watch entries')
  const order = shuffled(Array.from({ length: count }, (_, i) => i))

  const expect = new Uint8Array(count * 16)
  order.forEach((entry, i) => expect.set(entries.subarray(entry * size + 33, entry * size + PROOFS), i * 16))
  const requests = Array.from({ length: relayCount }, (_, relay) => {
    const proof = PROOFS + relay * 64
    const watched: RequestOf<'Watch'>['entries'] = order.map((entry) => {
      const at = entry * size
      return {
        queue: entries[at] === 1,
        key: entries.subarray(at + 1, at + 33),
        signature: entries.subarray(at + proof, at + proof + 64),
      }
    })
    return encodeRequest({ kind: 'Watch', entries: watched })
  })
  return result<WatchSet>('WatchSet', {
    expect,
    request(relay) {
      const request = requests[relay]
      if (!request) throw new RangeError('core: the watch set was not built for that relay')
      return request.slice()
    },
  })
}

/** The head of HMAC-SHA-256, for any key and message: one tag for each queue, never one for the device. */
export const wake_tag_derive = (secret: Uint8Array, message: Uint8Array): Uint8Array => hmacSha256(secret, message).slice(0, 16)

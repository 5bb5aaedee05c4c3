/** Made-up friends, to see what a client does that has many. */
import { hex } from '../../src/base/bytes.ts'
import { account_new, bundle_peer_pq, card_decode, queue_card_ext, randomBytes } from '../../src/core/index.ts'
import { initiateFirst } from '../../src/messaging/sending/first-contact.ts'
import { state } from '../../src/state/state.ts'
import type { Contact, Message } from '../../src/state/types.ts'

/** What two people said to each other, ending now. */
export function chatter(count: number): Message[] {
  // Even places are theirs and odd ones mine, ten seconds apart, the last ten seconds ago. The
  // text is 8 to 24 letters, doubled: at place 3, 21 % 17 = 4 gives 12 letters, so 24.
  return Array.from({ length: count }, (_, at) => ({
    who: at % 2 ? 'me' : 'them', text: 'увидимся завтра у метро '.slice(0, 8 + (at * 7) % 17).repeat(2), ts: Date.now() - (count - at) * 1e4,
    id: hex(randomBytes(6)), mid: hex(randomBytes(8)), ...(at % 2 ? { sctr: at, st: 2, read: true } : { rctr: at }),
  }))
}

/** Somebody with a session, who never answers. */
export function befriend(number: number, messages: Message[] = []): void {
  const card = card_decode(queue_card_ext(account_new(), 0n, true))
  const q = { id: hex(card.queue_id), token: hex(card.write_token), pow: card.require_pow }
  // `dh` stays null until the first contact below has made a session and tells the friend's key.
  const c: Contact = { sign: card.sign, dh: null, name: `Friend ${number}`, lastSeen: 0, unread: 0, messages, q }
  const { r } = initiateFirst(c, card.bundle, new Uint8Array(), { repair: true })!
  const key = hex(card.sign)
  const { peerPq, peerPqGen } = bundle_peer_pq(card.bundle, card.sign)
  Object.assign(c, { dh: r.peer_dh, sx: { r: 'r', ok: true, t0: Date.now() }, peerPq: hex(peerPq), peerPqGen, peerPqAt: Date.now() })
  // Contact and session go under the same key, the hex of the friend's signing key; the benchmark
  // of saves looks up the session by the key of the contact.
  state.contacts[key] = c
  state.sessions[key] = r.session
}

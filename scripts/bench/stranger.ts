/** Made-up friends, to see what a client does that has many. */
import { hex } from '../../src/base/bytes.ts'
import { account_new, card_decode, queue_card_ext } from '../../src/core/index.ts'
import { initiateFirst } from '../../src/messaging/sending/first-contact.ts'
import { state } from '../../src/state/state.ts'
import type { Contact, Message } from '../../src/state/types.ts'

/** Somebody with a session, who never answers. */
export function befriend(number: number, messages: Message[] = []): void {
  const card = card_decode(queue_card_ext(account_new(), 0n, true))
  const q = { id: hex(card.queue_id), token: hex(card.write_token), pow: card.require_pow }
  const c: Contact = { sign: card.sign, dh: null, name: `Friend ${number}`, lastSeen: 0, unread: 0, messages, q }
  const { r } = initiateFirst(c, card.bundle, new Uint8Array(), { repair: true })!
  const key = hex(card.sign)
  Object.assign(c, { dh: r.peer_dh, sx: { r: 'r', ok: true, t0: Date.now() } })
  state.contacts[key] = c
  state.sessions[key] = r.session
}

/** What a quote shows: the message that it names, as it stands here. Whoever quotes could put other words into somebody's mouth. */
import { state } from '../../state/state.ts'
import type { Message, PeerKey, Quote } from '../../state/types.ts'
import { save } from '../../vault/index.ts'
import { QUOTE_CHARS } from '../payload/reply.ts'
import { neighbours } from '../ports.ts'
import { authorNameFor } from '../sending/reply-target.ts'
import { byId, findArchived } from '../session/archived.ts'
import { findMsgAny, repaintChat } from '../session/bubbles.ts'

/** `key`: whose chat it is, or who wrote in a group. */
export function provenQuote(quote: Quote, quoted: Message | null | undefined, key: PeerKey): Quote {
  if (!quoted) return { ...quote, unproven: true }
  // A bot names itself.
  const name = state.contacts[key]?.bot && quoted.who !== 'me' ? quote.name : authorNameFor(key, quoted)
  return { id: quote.id, name, text: neighbours.previewText(quoted).slice(0, QUOTE_CHARS) }
}

export const quoteHere = (peer: PeerKey, quote: Quote): Quote => provenQuote(quote, findMsgAny(peer, quote.id), peer)

/** Somebody may quote what never was. */
const MOST_READ = 5000

/** Older messages lie in the archive. */
export async function proveLater(peer: PeerKey, m: Message): Promise<void> {
  const quote = m.reply!
  const quoted = await findArchived(peer, byId(quote.id), ({ id, mid }) => id === quote.id || mid === quote.id, MOST_READ).catch(() => undefined)
  if (!quoted) return
  m.reply = provenQuote(quote, quoted, peer)
  save('quote')
  repaintChat(peer)
}

/** What a quote shows: the message that it names, as it stands here. Whoever quotes could put other words into somebody's mouth. */
import { state } from '../../state/state.ts'
import type { Message, PeerKey, Quote } from '../../state/types.ts'
import { archRead } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { QUOTE_CHARS } from '../payload/reply.ts'
import { neighbours } from '../ports.ts'
import { authorNameFor } from '../sending/reply-target.ts'
import { findMsgAny, repaintChat } from '../session/bubbles.ts'

/** `key`: whose chat it is, or who wrote in a group. */
export function provenQuote(quote: Quote, quoted: Message | null | undefined, key: PeerKey): Quote {
  if (!quoted) return { ...quote, unproven: true }
  // A bot names itself.
  const name = state.contacts[key]?.bot && quoted.who !== 'me' ? quote.name : authorNameFor(key, quoted)
  return { id: quote.id, name, text: neighbours.previewText(quoted).slice(0, QUOTE_CHARS) }
}

export const quoteHere = (peer: PeerKey, quote: Quote): Quote => provenQuote(quote, findMsgAny(peer, quote.id), peer)

const PAGE = 200
/** Somebody may quote what never was. */
const MOST_READ = 5000
let reading: Promise<unknown> = Promise.resolve()

/** Older messages lie in the archive. One quote after the other, so that nobody keeps the device busy with them. */
export function proveLater(peer: PeerKey, m: Message): void {
  reading = reading.then(() => searchArchive(peer, m)).catch(() => {})
}

async function searchArchive(peer: PeerKey, m: Message): Promise<void> {
  const quote = m.reply!
  const end = state.contacts[peer]?.archSeq ?? 0
  for (let high = end; high > 0 && high > end - MOST_READ; high -= PAGE) {
    const page = await archRead(peer, Math.max(0, high - PAGE), high)
    const quoted = page?.find(({ id, mid }) => id === quote.id || mid === quote.id)
    if (!page) return
    if (!quoted) continue
    m.reply = provenQuote(quote, quoted, peer)
    save('quote')
    return repaintChat(peer)
  }
}

/**
 * What a message says, cut into the pieces that a screen shows: plain text, and the few tokens that can be pressed. Only
 * text that the core or the link gate confirmed becomes a token; everything else stays the text it is.
 */
import { linkParse } from '../../../store/index.ts'
import { ZELLINK_RE } from './address-tokens.ts'
import { WEB_URL_RE, webInfo, webTrim, type WebLink } from './web-link.ts'

export type Part =
  | { kind: 'text'; text: string }
  /** A person's or a bot's address. `title` is the link as it was written. */
  | { kind: 'contact' | 'channel'; address: string; title?: string }
  | { kind: 'web'; link: WebLink }
  /** A bot's command, with its slash. */
  | { kind: 'command'; text: string }

const WEB_CHIPS_MAX = 32

/** `bot`: slash commands count too. */
export function messageParts(text: string, bot = false): Part[] {
  const links = { left: WEB_CHIPS_MAX }
  return join(text.split(ZELLINK_RE).flatMap((piece, at) => {
    if (!piece) return []
    return at % 2 ? [contactPart(piece) ?? plain(piece)] : plainParts(piece, bot, links)
  }))
}

const plain = (text: string): Part => ({ kind: 'text', text })

function plainParts(text: string, bot: boolean, links: { left: number }): Part[] {
  const words = (piece: string): Part[] => (bot ? commandParts(piece) : [plain(piece)])
  return text.split(WEB_URL_RE).flatMap((piece, at) => {
    if (!piece) return []
    if (at % 2 === 0 || links.left === 0) return words(piece)
    const trimmed = webTrim(piece)
    const tail = piece.slice(trimmed.length)
    const withTail = (part: Part): Part[] => (tail ? [part, ...words(tail)] : [part])
    // A web link that carries an address behind its "#" leads to a person, not to a site.
    if (/\/add\/?(?:\?[^#]*)?#/i.test(trimmed) && linkParse(trimmed)?.ok) {
      const person = contactPart(trimmed)
      return person ? withTail(person) : words(piece)
    }
    const link = webInfo(trimmed)
    if (!link) return words(piece)
    links.left--
    return withTail({ kind: 'web', link })
  })
}

function contactPart(token: string): Part | undefined {
  const link = linkParse(token)
  if (!link?.ok || link.kind === 'name' || link.kind === 'locator') return undefined
  return { kind: link.kind === 'channel' ? 'channel' : 'contact', address: link.canon, ...(/^(?:https?|zelna):/i.test(token) && { title: token }) }
}

/** At the start, or behind white space, a bracket, a colon or a comma; a longer run is no command. */
const COMMAND_RE = /(?<=^|[\s(:,])(\/[a-z][a-z0-9_]{0,30})(?![A-Za-z0-9_])/g

const commandParts = (text: string): Part[] => text.split(COMMAND_RE).flatMap((piece, at): Part[] =>
  !piece ? [] : at % 2 ? [{ kind: 'command', text: piece }] : [plain(piece)])

/** Neighbouring texts as one, so that a reader's selection and a screen reader meet no seams. */
function join(parts: Part[]): Part[] {
  const joined: Part[] = []
  for (const part of parts) {
    const last = joined.at(-1)
    if (part.kind === 'text' && last?.kind === 'text') last.text += part.text
    else joined.push(part)
  }
  return joined
}

/**
 * What may be a name inside a text: "@anna", "anna.zelna". One inside a longer word of any script, an address of e-mail or a
 * path is none. The pattern only proposes, the core's link parser decides.
 */
import { ZONES } from '../../../core/index.ts'

/** One letter alone ends too many other things. */
const ZONE = ZONES.map(([suffix]) => suffix).filter((suffix) => suffix.length > 1).sort((a, b) => b.length - a.length).join('|')
const WORD = String.raw`\p{L}\p{N}\p{M}\p{Cf}`
/** A length that has no end would be tried anew at every letter of a long run. */
const LABEL = '[a-z0-9][a-z0-9-]{0,62}'
const NICK = String.raw`(?<![${WORD}_.@/+-])@[a-z0-9](?:[a-z0-9-]{0,62}[a-z0-9])?(?!-*(?:[${WORD}@_]|\.[a-z0-9-]))`
const DOMAIN = String.raw`(?<![${WORD}_.@/:-])(?:${LABEL}\.){1,2}(?:${ZONE})(?![${WORD}@_-]|\.[a-z0-9-])`

export const NAME_RE = new RegExp(`(${NICK}|${DOMAIN})`, 'giu')

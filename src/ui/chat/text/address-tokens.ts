/**
 * What may be an address inside a text, one token each: a link with the address behind its "#", the older written forms,
 * and a bare address standing as a whole word. The pattern only proposes, the core's link parser decides.
 */
const START = String.raw`(?:\?start(?:=[A-Za-z0-9_-]{0,64})?)?`
const LINK = String.raw`(?:zelna:\/\/|https?:\/\/[^\s\/?#<>"'«»]+\/add\/?#)[A-Za-z0-9~.-]*[A-Za-z0-9]${START}`
/** Of a domain, to a page below its first one. */
const PAGE = String.raw`zelna:\/\/[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)+\/[\w.~%=&+,:;@\/?#-]*[A-Za-z0-9\/_=~-]`
const OLDER = String.raw`ZELNA(?:C1|L1|X?1)[A-Za-z0-9]+(?:[#~]ZELNAQ1[A-Za-z0-9]+)?`
const BARE = String.raw`\b[0-9A-HJKMNP-RT-Z]{60,4096}\b`

export const ZELLINK_RE = new RegExp(`(${PAGE}|${LINK}|${OLDER}|${BARE})`, 'g')

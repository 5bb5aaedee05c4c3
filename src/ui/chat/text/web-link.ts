/**
 * Plain web links in a message: what counts as one, and what of it is shown. The client never contacts the site; the
 * normalised address made here is the only form that reaches a browser or the clipboard.
 */
import { ZONES } from '../../../core/index.ts'
import { webHostLocal } from './hosts.ts'
import { webHostShow } from './idn.ts'

export interface WebLink {
  href: string
  /** As people should read it, with a port that is not the usual one. */
  host: string
  /** There is more than the host: a path, a query or a fragment. */
  rest: boolean
}

/** UTF-16 units; of a longer link nothing becomes one, not even its beginning. */
const WEB_URL_MAX = 2048
/** One more than may pass: a candidate that was cut off here is too long already. */
export const WEB_URL_RE = /\b(https?:\/\/[^\s<>"`«»]{1,2049})/gi
const WEB_HREF_RE = /^https?:\/\/(?:[a-z0-9._-]{1,253}|\[[0-9a-f:.]{2,45}\])(?::\d{1,5})?(?:[/?#][A-Za-z0-9\-._~:/?#[\]@!$&'()*+,;=%]*)?$/
const PAIRS: Readonly<Record<string, string>> = { ')': '(', ']': '[', '}': '{' }

/** Without what belongs to the sentence around the link: its last dot, a bracket that opened before it. */
export function webTrim(candidate: string): string {
  const count: Record<string, number> = {}
  for (const sign of candidate) if ('()[]{}'.includes(sign)) count[sign] = (count[sign] ?? 0) + 1
  let end = candidate.length
  while (end > 0) {
    const last = lastSign(candidate, end)
    const opening = PAIRS[last]
    if (opening) {
      if ((count[opening] ?? 0) >= count[last]!) break
      count[last]!--
    } else if (!/^(?:[.,;:!?…'*]|\p{Cf})$/u.test(last)) {
      break
    }
    end -= last.length
  }
  return candidate.slice(0, end)
}

/** A surrogate pair counts as one sign. */
function lastSign(text: string, end: number): string {
  const pair = text.slice(Math.max(0, end - 2), end)
  return pair.length === 2 && pair.codePointAt(0)! > 0xffff ? pair : text.slice(end - 1, end)
}

const CACHE_MAX = 512
/** Refusals too: a chat is painted often. */
const cache = new Map<string, WebLink | null>()

/** The one gate for chips, the card and the browser; null is no link. */
export function webInfo(raw: string): WebLink | null {
  const known = cache.get(raw)
  if (known !== undefined) return known
  const found = readLink(raw)
  if (cache.size >= CACHE_MAX) cache.clear()
  cache.set(raw, found)
  return found
}

const MESSAGING_ZONES = ZONES.filter(([, id]) => id === 1 || id === 2).map(([suffix]) => suffix)

function readLink(raw: string): WebLink | null {
  if (raw.length > WEB_URL_MAX || !/^https?:\/\//i.test(raw)) return null
  const url = parse(raw)
  if (!url || !/^https?:$/.test(url.protocol) || !url.hostname) return null
  // Names of the system's own name service are no sites.
  if (MESSAGING_ZONES.includes(url.hostname.replace(/\.$/, '').split('.').at(-1)!)) return null
  if (webHostLocal(url.hostname)) return null
  url.username = ''
  url.password = ''
  const href = url.href.replace(/[\\^`{|}]/g, (sign) => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
  if (href.length > WEB_URL_MAX || !WEB_HREF_RE.test(href)) return null
  return {
    href,
    host: webHostShow(url.hostname) + (url.port && `:${url.port}`),
    rest: url.pathname !== '/' || url.search.length > 1 || url.hash.length > 1,
  }
}

function parse(raw: string): URL | null {
  try {
    return new URL(raw)
  } catch {
    return null
  }
}

const HOST_MAX = 48

/** What a chip says. Of a long host its end, where the registered domain stands. */
export function webLabel({ host, rest }: WebLink): string {
  return (host.length > HOST_MAX ? `…${host.slice(1 - HOST_MAX)}` : host) + (rest ? '/…' : '')
}

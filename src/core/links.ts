/** Whatever a person pastes, scans, taps or opens: reduced to one canonical address or name, or to the reason why not. */
import {
  LEAST_SYMBOLS, readAddress, writeAddress, type Address, type AddressError, type AddressKind,
} from './address-text.ts'
import { started } from './binding.ts'
import { result, type CoreResult } from './objects.ts'
import { ZONES } from './zones.ts'

export type LinkError = '' | AddressError | 'bad' | 'ext' | 'latinonly'
/** An address or word alone, an app link, a web link, or an address found in a longer text. */
export type LinkForm = 'bare' | 'app' | 'mirror' | 'text'

export interface LinkInfo extends CoreResult {
  readonly ok: boolean
  readonly kind: AddressKind | 'name' | ''
  readonly canon: string
  readonly err: LinkError
  readonly form: LinkForm
  readonly legacy: boolean
  readonly start: string
  readonly has_start: boolean
  /** "nick" or the suffix of a domain. */
  readonly zone: string
  readonly label: string
  readonly sub: string
  readonly path: string
}

interface Name {
  zone: string
  label: string
  sub: string
  path: string
}
type Parsed = Address | Name | LinkError

/** Room for the largest address inside a sentence. */
const MOST_TEXT = 8192

const APP_LINK = /^zelna:\/\/(.*)$/is
/** Whoever served the page is of no matter: the address stands behind the "#", where no server sees it. */
const WEB_LINK = /^https?:\/\/[^\s/?#]+\/add\/?(?:\?[^\s#]*)?#(.*)$/is
const START = /^([^?]*)\?start(?:=([A-Za-z0-9_-]{0,64}))?$/
/** Every piece of a longer text that may be an address. */
const CANDIDATES = new RegExp(
  [
    'zelna://[^\\s]+', 'https?://[^\\s/?#]+/add/?(?:\\?[^\\s#]*)?#[^\\s]+',
    'ZELNA[XCL]?1[0-9A-Za-z]+(?:[#~]ZELNAQ1[0-9A-Za-z]+)?', `(?<![0-9A-Za-z])[0-9A-HJKMNP-RT-Z]{${LEAST_SYMBOLS},}(?![0-9A-Za-z])`,
  ].join('|'),
  'g',
)

export function link_parse(text: string): LinkInfo {
  started()
  const trimmed = text.trim()
  if (trimmed.length > MOST_TEXT) return info('toolong', 'bare')
  const app = APP_LINK.exec(trimmed)
  if (app) return link(trimmed, app[1]!, 'app')
  const web = WEB_LINK.exec(trimmed)
  if (web) return link(trimmed, unescape(web[1]!), 'mirror')
  const alone = addressOrName(trimmed)
  const parsed = typeof alone === 'string' ? addressIn(trimmed) ?? alone : alone
  return info(parsed, parsed === alone ? 'bare' : 'text')
}

/** What an app link or a web link carries, with an optional start parameter behind it. `text`: the link and what follows it. */
function link(text: string, body: string, form: LinkForm): LinkInfo {
  const start = START.exec(body)
  // Of a domain's page it belongs to the path. Browsers put a slash behind a link that names nothing more.
  const whole = !start && /^[^/]*\?/.test(body) ? 'bad' : addressOrName((start?.[1] ?? body).replace(/^([^/]*)\/$/, '$1'))
  // Whoever copies a message has the words behind its link, too.
  const parsed = typeof whole === 'string' ? addressIn(text) ?? whole : whole
  // A link is for tapping and for QR codes: an extended address is too long for both, and out of date within weeks.
  const isExtended = typeof parsed === 'object' && 'kind' in parsed && parsed.kind === 'xcontact'
  return info(isExtended ? 'ext' : parsed, parsed === whole ? form : 'text', start ? (start[2] ?? '') : undefined)
}

/** A message program may have percent-encoded the fragment, or the whole link inside one of its own. */
const unescape = (text: string): string => text.replace(/%([0-7][0-9a-f])/gi, (_, code: string) => String.fromCharCode(parseInt(code, 16)))

/** The one address that stands in a text, or what is wrong there; nothing where none stands. */
function addressIn(text: string): Address | LinkError | undefined {
  const found = new Map<string, Address>()
  let problem: LinkError | undefined
  for (const [candidate] of unescape(text).matchAll(CANDIDATES)) {
    const parsed = readAddress(addressWithin(candidate))
    if (typeof parsed !== 'string') found.set(writeAddress(parsed.kind, parsed.body), parsed)
    else if (parsed !== 'notaddr') problem = parsed
  }
  const [only, ...more] = found.values()
  return more.length ? 'bad' : only ?? problem
}

/** The address of a link that stands in a text, without what a sentence puts behind it. */
function addressWithin(candidate: string): string {
  const body = APP_LINK.exec(candidate)?.[1] ?? WEB_LINK.exec(candidate)?.[1] ?? candidate
  // The look behind keeps a long run of signs from being tried anew at each of them.
  return body.replace(/[?&:].*$/, '').replace(/(?<=[0-9A-Za-z])[^0-9A-Za-z]+$/, '')
}

/** Symbols may come in groups. */
const SEPARATORS = /[\s\-\u00ad\u200b\u2010-\u2015]+/g

function addressOrName(text: string): Parsed {
  const address = readAddress(text.replace(SEPARATORS, ''))
  if (typeof address !== 'string') return address
  const name = nameOf(text)
  if (typeof name !== 'string') return name
  // Words in a row would pass for a damaged address too, were it not for their small letters.
  const isWords = /\s/.test(text) && /[a-z]/.test(text)
  return address === 'notaddr' || isWords ? name : address
}

const LABEL = /^(?!-)(?!.*--)[a-z0-9-]{1,63}(?<!-)$/
/** A long run without a hyphen reads as an address. */
const isLabel = (label: string): boolean => LABEL.test(label) && (label.length < 56 || label.includes('-'))
const zones = new Set(ZONES.map(([suffix]) => suffix))

function nameOf(text: string): Name | LinkError {
  const [, name, path] = /^([^/]*)(\/.*)?$/s.exec(text)!
  const isNick = name!.startsWith('@')
  const written = isNick ? name!.slice(1) : name!
  if (!written || /[\s:?#%&=+@\\]/.test(written)) return 'bad'
  // Before lower-casing: some foreign letters have a Latin small form.
  if (!/^[A-Za-z0-9.-]+$/.test(written)) return 'latinonly'
  const labels = written.toLowerCase().split('.')

  if (labels.length === 1) return !path && isLabel(labels[0]!) ? { zone: 'nick', label: labels[0]!, sub: '', path: '' } : 'bad'
  const zone = labels.pop()!
  if (isNick || labels.length > 2 || !zones.has(zone) || !labels.every(isLabel)) return 'bad'
  if (path && !/^\/[!-~]*$/.test(path)) return 'bad'
  return { zone, label: labels.at(-1)!, sub: labels.length > 1 ? labels[0]! : '', path: path ?? '' }
}

function info(parsed: Parsed, form: LinkForm, start?: string): LinkInfo {
  const common = { form, start: start ?? '', has_start: start !== undefined }
  const noName = { zone: '', label: '', sub: '', path: '' }
  if (typeof parsed === 'string') {
    return result<LinkInfo>('LinkInfo', { ok: false, kind: '', canon: '', err: parsed, legacy: false, ...common, ...noName })
  }
  if ('kind' in parsed) {
    return result<LinkInfo>('LinkInfo', {
      ok: true, kind: parsed.kind, canon: writeAddress(parsed.kind, parsed.body), err: '', legacy: parsed.legacy, ...common, ...noName,
    })
  }
  const { zone, label, sub } = parsed
  const canon = zone === 'nick' ? `@${label}` : [sub, label, zone].filter(Boolean).join('.')
  return result<LinkInfo>('LinkInfo', { ok: true, kind: 'name', canon, err: '', legacy: false, ...common, ...parsed })
}

/** Names live on relays, and the core speaks to none: the name service resolves them. */
export function name_resolve(_name: string): string {
  return 'unavailable'
}

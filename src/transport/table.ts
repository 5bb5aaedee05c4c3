/**
 * The relays that are reached over the overlay network, one a line, as the person or the build names them. Each is known by
 * the certificate that its line names, or that this client knows for its key; one without any is never dialled.
 */
import { HEX32 } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { coreRelays, defaultRelay, effectiveServerKey, world } from '../net/index.ts'

const TABLE = 'zelna_ygg_relays'

export interface YggLine {
  host: string
  port: number
  key: string
  /** The certificate name that the line gives. */
  cert: string
  sni: string
  ipLit: boolean
  overlay: boolean
}
export interface YggEntry extends YggLine {
  /** Host and port, as in an address. */
  id: string
  certSrc: '' | 'line' | 'known'
  err: '' | 'nocert' | 'badcert'
}

const isLiteral = (host: string): boolean => host.includes(':') || /^[\d.]+$/.test(host)

/** An address of the overlay, 200::/7. */
export const isYggV6 = (host: string): boolean => /^0?[23][0-9a-f]{2}:/i.test(host)

/** A name of digits alone must be an address; nothing else may end in one. */
function yggCertOk(name: string): boolean {
  const cert = name.toLowerCase()
  if (!cert || cert.length > 253) return false
  const labels = cert.split('.')
  if (/^[\d.]+$/.test(cert)) return labels.length === 4 && labels.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255)
  return labels.every((label) => /^[a-z\d]([a-z\d-]{0,61}[a-z\d])?$/.test(label))
}

export function parseYggLine(text: string): YggLine | null {
  const line = text.trim()
  if (!line || /^[a-z][a-z\d+.-]*:\/\//i.test(line)) return null
  const [, head = '', query = ''] = /^([^?]*)\??([^]*)$/.exec(line)!
  const [, inside, before, digits = ''] = /^(?:\[([^\]]*)\]|([^[][^]*)):([^:]*)$/.exec(head.trim()) ?? []
  const host = (inside ?? before ?? '').trim().toLowerCase()
  const port = Number(digits)
  if (!/^[a-z\d.:-]+$/.test(host) || !/\S/.test(digits) || !Number.isInteger(port) || port < 1 || port > 65535) return null

  const given = new Map(query.split('&').flatMap((part) => {
    const at = part.indexOf('=')
    return at > 0 ? [[part.slice(0, at).trim().toLowerCase(), part.slice(at + 1).trim()] as const] : []
  }))
  const key = (given.get('key') ?? '').toLowerCase()
  if (!HEX32.test(key)) return null
  // A name with the root's dot is the same name.
  const cert = (given.get('cert') || given.get('sni') || '').toLowerCase().replace(/\.$/, '')
  const ipLit = isLiteral(host)
  return { host, port, key, cert, sni: cert || (ipLit ? '' : host), ipLit, overlay: host.includes(':') && isYggV6(host) }
}

/** Of the build's own relays, never of a table that somebody typed. */
function yggKnownCerts(): Map<string, string> {
  const known = new Map<string, string>()
  const add = (key: string, url: string): void => {
    const host = URL.canParse(url) ? new URL(url).hostname.replace(/^\[|\]$/g, '').replace(/\.$/, '').toLowerCase() : ''
    if (HEX32.test(key) && yggCertOk(host) && !known.has(key)) known.set(key, host)
  }
  add(world.config('ZELNA_SERVER_KEY').toLowerCase(), defaultRelay())
  add(effectiveServerKey(), defaultRelay())
  for (const line of coreRelays().split('\n')) add(/[?&]key=([0-9a-f]{64})/i.exec(line)?.[1]?.toLowerCase() ?? '', line)
  return known
}

const pieces = (text: string): string[] => text.split(/[\n\r,]+/).map((line) => line.trim()).filter(Boolean)

export function yggTableEntries(text = effectiveYggRelays()): YggEntry[] {
  const known = yggKnownCerts()
  const entries = new Map<string, YggEntry>()
  for (const line of pieces(text)) {
    const parsed = parseYggLine(line)
    if (!parsed) continue
    const id = parsed.host.includes(':') ? `[${parsed.host}]:${parsed.port}` : `${parsed.host}:${parsed.port}`
    if (!entries.has(id)) entries.set(id, { ...parsed, id, ...certOf(parsed, known) })
  }
  return [...entries.values()]
}

function certOf({ overlay, cert, key }: YggLine, known: Map<string, string>): Pick<YggEntry, 'cert' | 'certSrc' | 'err'> {
  if (!overlay) return { cert: '', certSrc: '', err: '' }
  if (cert) return yggCertOk(cert) ? { cert, certSrc: 'line', err: '' } : { cert: '', certSrc: '', err: 'badcert' }
  const ours = known.get(key)
  return ours ? { cert: ours, certSrc: 'known', err: '' } : { cert: '', certSrc: '', err: 'nocert' }
}

export const yggBaked = (): string => world.config('ZELNA_YGG_RELAYS')

export function effectiveYggRelays(): string {
  const stored = device.get(TABLE)
  return stored?.trim() ? stored : yggBaked()
}

function isBaked(text: string): boolean {
  const normal = (table: string): string => pieces(table).join('\n')
  return ['', yggBaked()].some((table) => normal(table) === normal(text))
}

/** Only what was really edited is kept: whoever follows the build gets its next table too. */
export function yggTableStore(text: string): void {
  if (isBaked(text)) device.remove(TABLE)
  else device.set(TABLE, text)
}

export function yggTableUnpinBaked(): void {
  const stored = device.get(TABLE)
  if (stored !== null && isBaked(stored)) device.remove(TABLE)
}

/** Lines that an older list held in the wrong place. False when they could not be stored. */
export function addToTable(lines: readonly YggLine[]): boolean {
  const stored = (device.get(TABLE) ?? '').trim()
  const ids = new Set(pieces(stored).flatMap((line) => idOf(parseYggLine(line)) ?? []))
  const added: string[] = []
  for (const line of lines) {
    const id = idOf(line)!
    if (ids.has(id)) continue
    ids.add(id)
    added.push(`${id}?key=${line.key}${line.cert && `&cert=${line.cert}`}`)
  }
  return !added.length || device.set(TABLE, [stored, ...added].filter(Boolean).join('\n'))
}
const idOf = (line: YggLine | null): string | undefined => (line ? `[${line.host}]:${line.port}` : undefined)

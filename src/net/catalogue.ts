/**
 * The page's own copy of where the registry's relays are: bounded, and kept on this device, since it is needed when nothing else
 * answers. Its addresses come from strangers, and are checked again whenever they are read.
 */
import { dec, enc } from '../base/bytes.ts'
import { DAY_MS } from '../base/time.ts'
import { nsIdb } from '../store/index.ts'
import { shuffled } from './world.ts'

const PLACE = 'app/relaydir'
const MOST_ROWS = 128
const MOST_SOURCE = 4096
const MOST_ALIKE = 2
const MOST_KEPT = 6
/** Different relays asked in a day: a device that reaches nobody asks the same few hosts all day. */
const MOST_ASKED = 16
const MOST_OPERATORS = 64

/** A relay of the registry, as its book says. */
export interface Listed {
  key: string
  /** Who runs it, by its address and by its own word. */
  group: string
  operator: string
  /** Above 0 for one that has proven to keep mail. */
  level: number
  /** "host:port", reached under a public certificate. */
  addresses: readonly string[]
}

/** The same in short: it is stored. */
export interface Row {
  k: string
  u: string[]
  y: string
  g: string
  b: string
  l: number
}
export interface Copy {
  fp: string
  at: number
  rows: Row[]
  /** Those that answered before, quickest first. */
  keep: Row[]
  /** Whom was asked when, in the last day. */
  seen: [string, number][]
  /** Who runs which of the person's own relays. */
  ops: Record<string, string>
}

const empty = (): Copy => ({ fp: '', at: 0, rows: [], keep: [], seen: [], ops: {} })

// Checks

const NO_PUBLIC_HOST = new Set(['localhost', 'local', 'internal', 'arpa', 'onion', 'test', 'invalid', 'example', 'lan', 'home', 'corp'])

function isHost(host: string): boolean {
  const labels = host.split('.')
  const last = labels.at(-1)!
  return host.length <= 100 && labels.length > 1 && labels.every((label) => /^(?!-)[a-z0-9-]{1,63}(?<!-)$/.test(label))
    && (/^[a-z]+$/.test(last) || (last.startsWith('xn--') && last.length > 4)) && !NO_PUBLIC_HOST.has(last)
}

export function isAddress(text: unknown): text is string {
  const found = typeof text === 'string' && text.length <= 106 && /^(.+):([1-9]\d{0,4})$/.exec(text)
  return !!found && Number(found[2]) <= 65_535 && isHost(found[1]!)
}

const isHex = (text: unknown, length: number): text is string => typeof text === 'string' && text.length === length && /^[0-9a-f]+$/.test(text)

function isRow(value: unknown): value is Row {
  if (!value || typeof value !== 'object') return false
  const { k, u, g, b, l } = value as Partial<Row>
  return isHex(k, 64) && !/^0+$/.test(k) && Array.isArray(u) && u.length > 0 && u.length <= 3 && u.every(isAddress)
    && isHex(g, 16) && isHex(b, 32) && Number.isInteger(l) && l! >= 0 && l! <= 255
}

const isTime = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0

// Keeping

export function readCopy(bytes: Uint8Array | null): Copy {
  let stored: Record<string, unknown>
  try {
    stored = JSON.parse(bytes ? dec(bytes) : '') as Record<string, unknown>
    if (stored['v'] !== 2) return empty()
  } catch {
    return empty()
  }
  const list = (name: string, most: number): unknown[] => (Array.isArray(stored[name]) ? (stored[name] as unknown[]).slice(0, most) : [])
  const { fp, at, ops } = stored
  return {
    fp: typeof fp === 'string' ? fp.slice(0, 32) : '',
    at: isTime(at) ? at : 0,
    rows: list('rows', MOST_ROWS).filter(isRow),
    keep: list('keep', MOST_KEPT).filter(isRow),
    seen: list('seen', MOST_ASKED).filter((pair): pair is [string, number] => Array.isArray(pair) && isHex(pair[0], 64) && isTime(pair[1])),
    ops: Object.fromEntries(Object.entries(ops && typeof ops === 'object' ? ops : {}).slice(0, MOST_OPERATORS)
      .filter(([key, group]) => isHex(key, 64) && isHex(group, 16))) as Record<string, string>,
  }
}

export const loadCopy = async (): Promise<Copy> => readCopy(await nsIdb.get(PLACE))
export const saveCopy = (copy: Copy): Promise<boolean> => nsIdb.put(PLACE, enc(JSON.stringify({ v: 2, ...copy })))

/** In this device's own order, those first that have proven themselves. */
const mixed = (rows: readonly Row[]): Row[] => shuffled(rows).sort((a, b) => Number(b.l > 0) - Number(a.l > 0))

/** What a newer book makes of the copy; nothing while it says the same. `own`: keys of the person's own relays. */
export function renewed(copy: Copy, fp: string, listed: readonly Listed[], own: ReadonlySet<string>, now: number): Copy | undefined {
  if (!listed.length || listed.length > MOST_SOURCE) return undefined
  const ops = Object.fromEntries(listed.filter(({ key, group }) => own.has(key) && isHex(group, 16)).slice(0, MOST_OPERATORS)
    .map(({ key, group }) => [key, group]))
  if (copy.fp === fp) return JSON.stringify(copy.ops) === JSON.stringify(ops) ? undefined : { ...copy, ops }
  const known = new Map(listed.flatMap(({ key, group, operator, level, addresses }) => {
    const row = { k: key, u: [...new Set(addresses.slice(0, 3).filter(isAddress))], y: '', g: group, b: operator, l: level }
    return isRow(row) ? [[key, row] as const] : []
  }))
  const rows: Row[] = []
  // Nobody gets a bigger share by running many.
  for (const row of mixed([...known.values()])) {
    const alike = (same: (other: Row) => boolean) => rows.filter(same).length >= MOST_ALIKE
    if (rows.length < MOST_ROWS && !alike(({ g }) => g === row.g) && !alike(({ b }) => b === row.b)) rows.push(row)
  }
  return { ...copy, fp, at: now, rows, keep: copy.keep.flatMap(({ k }) => known.get(k) ?? []), ops }
}

// Asking

const lately = (copy: Copy, now: number): [string, number][] => copy.seen.filter(([, at]) => at <= now && now - at < DAY_MS)

/** Never two of one operator; who answered before is asked first. */
export function draw(copy: Copy, inPool: ReadonlySet<string>, most: number, now: number): Row[] {
  const asked = new Map(lately(copy, now))
  let room = MOST_ASKED - asked.size
  const drawn: Row[] = []
  const again = copy.rows.filter(({ k }) => asked.has(k)).sort((a, b) => asked.get(a.k)! - asked.get(b.k)!)
  for (const row of [...copy.keep, ...mixed(copy.rows.filter(({ k }) => !asked.has(k))), ...again]) {
    if (drawn.length >= most || inPool.has(row.k) || (!asked.has(row.k) && room <= 0)) continue
    if (drawn.some(({ k, g, b }) => k === row.k || g === row.g || b === row.b)) continue
    if (!asked.has(row.k)) room--
    drawn.push(row)
  }
  return drawn
}

export function noteAsked(copy: Copy, keys: readonly string[], now: number): void {
  const seen = lately(copy, now)
  for (const key of keys) if (!seen.some(([known]) => known === key)) seen.push([key, now])
  copy.seen = seen.slice(-MOST_ASKED)
}

/** Whoever answered, quickest first, and then those of before. */
export function keepReserve(copy: Copy, answered: readonly Row[]): void {
  const keys = new Set(answered.map(({ k }) => k))
  copy.keep = [...answered, ...copy.keep.filter(({ k }) => !keys.has(k))].slice(0, MOST_KEPT)
}

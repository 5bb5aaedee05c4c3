/** From a written name to a person. Nothing is shown that was not proven; an earlier answer stands in while nobody answers. */
import { b64dec, b64enc } from '../../base/base64.ts'
import { dec, enc, hex } from '../../base/bytes.ts'
import { DAY_MS, MINUTE_MS, now } from '../../base/time.ts'
import { card_decode, ZONE_NICK } from '../../core/index.ts'
import {
  mapKey, olderPin, openOrigin, openPayload, ownerPin, parseName, releaseAt, siteOf, standingOf, tierOf, type Blind, type Name, type Payload, type Proven,
} from '../../registry/index.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { linkAddr, nsIdb } from '../../store/index.ts'
import { decodeWhole, nameRecord } from '../../wire/names/index.ts'
import type { Registry } from '../chain/index.ts'
import { Trouble } from '../road/index.ts'
import type { NameResult } from '../types.ts'
import { isContact, pins, seen } from './pins.ts'

/** Another tap gives the same answer for so long. */
const AGAIN_MS = 5 * MINUTE_MS
const KEPT_MS = 30 * DAY_MS
const MOST_TEXT = 280
const YOUNG_DAYS = 30

type Warning = NonNullable<NameResult['meta']['warn']>[number]

interface Cached {
  name: string
  result: NameResult
  /** What stood under it, as it came: it is not sent again. */
  records?: readonly string[]
  at: number
  until: number
}

export class Found {
  readonly #registry: Pick<Registry, 'look' | 'sync' | 'timeOf'>
  readonly #blind: (name: string) => Promise<Blind>

  constructor(registry: Pick<Registry, 'look' | 'sync' | 'timeOf'>, blind: (name: string) => Promise<Blind>) {
    this.#registry = registry
    this.#blind = blind
  }

  /** `fresh`: an earlier answer of some minutes ago is none. `unasked`: nobody waits for it. Never fails. */
  async resolve(written: string, { fresh = false, unasked = false } = {}): Promise<NameResult> {
    const name = parsed(written)
    if (!name) return { kind: 'not_found', meta: {} }
    const blind = await this.#blind(name.text)
    const tier = tierOf(name.label)
    const place = `rc:${hex(mapKey(blind.index, tier))}`
    const cached = await readCached(place)
    if (cached && !fresh && now() - cached.at < AGAIN_MS && cached.at <= now()) return withPin(name.text, cached.result)
    const old = (): NameResult | undefined => (cached && cached.until > now() ? withPin(name.text, cached.result, 'stale') : undefined)
    try {
      // Whoever saw this name before knows that it has an owner.
      const guarded = !pins()[name.text]
      const proven = await this.#registry.look({ index: blind.index, tier }, { guarded, held: cached?.records?.map(b64dec) ?? [], unasked })
      const result = this.#read(name, blind, proven)
      await keepCached(place, name.text, result, proven)
      return result
    } catch (error) {
      const code = error instanceof Trouble ? error.code : 'bad'
      if (code === 'relays') return { kind: 'unverified', why: 'relays', meta: {} }
      const { why } = this.#registry.sync.errors ?? {}
      if (why === 'outdated' || why === 'clock' || code === 'clock') return old() ?? { kind: 'unverified', why: why === 'outdated' ? why : 'clock', meta: {} }
      const isUnproven = ['bad', 'hostile', 'stale', 'retry'].includes(code)
      return old() ?? { kind: isUnproven ? 'unverified' : 'offline', meta: {} }
    }
  }

  /** Whether this very spelling can be had. Whoever answers does not learn which name was meant while it is free. */
  async available(written: string): Promise<'free' | 'taken' | 'unknown'> {
    const name = parsed(written)
    if (!name) return 'unknown'
    try {
      const { index } = await this.#blind(name.text)
      const { state, head } = await this.#registry.look({ index, tier: tierOf(name.label) }, { guarded: true })
      return !state || standingOf(state.leaseUntil, head.block.slot) === 'free' ? 'free' : 'taken'
    } catch {
      return 'unknown'
    }
  }

  #read(name: Name, blind: Blind, { state: owned, head, records }: Proven): NameResult {
    const at = head.block.slot
    const standing = owned ? standingOf(owned.leaseUntil, at) : 'free'
    if (!owned || standing === 'free') return { kind: 'not_found', meta: {} }
    if (standing === 'lapsed') return { kind: 'closed', meta: { warn: ['expired'], releaseAt: releaseAt(owned.leaseUntil) * 1000 } }

    const lanes = records.map((bytes) => {
      const record = decodeWhole(nameRecord, bytes)
      return { lane: record.lane, payload: openPayload(record, blind.recordKey) }
    })
    const payload = lanes[0]?.payload
    const isNick = name.zone === ZONE_NICK
    const site = isNick ? undefined : siteOf(lanes)
    const reach = isNick ? reachOf(payload) : site ? { kind: 'site' as const, site, line: hex(owned.line) } : { kind: 'closed' as const }
    if ('why' in reach && reach.why) return { ...reach, meta: {} }
    const tag = openOrigin(blind.recordKey, blind.index, owned.origin) ?? owned.ownerKeyHash
    const person = 'addr' in reach && reach.addr ? personIn(reach.addr) : undefined
    const since = this.#registry.timeOf(owned.created)
    const pin = seen(name.text, { mark: hex(ownerPin(tag, owned.line)), older: hex(olderPin(tag)), since }, person)

    const days = Math.max(0, Math.floor((at * 1000 - since) / DAY_MS))
    const display = cleaned(payload?.display)
    const about = cleaned(payload?.profile?.about)
    const contact = pin.nos ? undefined : pin.contact
    const other = display && Object.entries(state.contacts).find(([key, c]) => key !== contact && !c.saved && c.name?.toLowerCase() === display.toLowerCase())
    const warn: Warning[] = []
    if (standing === 'grace') warn.push('expired')
    if (!isNick && days < YOUNG_DAYS) warn.push('young')
    if (pin.nos) warn.push('newOwner')
    if (other) warn.push('otherPerson')
    if (head.pct < 100) warn.push('stale')
    return {
      ...reach, kind: standing === 'grace' && reach.kind !== 'closed' ? 'grace' : reach.kind,
      meta: {
        since, days, ...(display ? { display } : {}), ...(about ? { about } : {}), warn,
        ...(contact ? { contact } : {}), ...(pin.nos ? { newOwnerSince: pin.nos } : {}), ...(other ? { contactName: other[1].name! } : {}),
      },
    }
  }
}

function parsed(written: string): Name | undefined {
  try {
    return parseName(written.trim().replace(/^zelna:\/\//i, ''))
  } catch {
    return undefined
  }
}

function reachOf(payload: Payload | undefined): Pick<NameResult, 'kind' | 'addr' | 'cap' | 'why'> {
  const { mode, addr, intro } = payload?.profile ?? {}
  if (mode === 0 && intro && typeof intro === 'object') return { kind: 'intro', cap: intro }
  if (mode !== 2) return { kind: 'closed' }
  // A channel or a place to fetch from is no person.
  const link = typeof addr === 'string' ? linkAddr(addr) : null
  return link && personIn(link.canon) ? { kind: 'addr', addr: link.canon } : { kind: 'unverified', why: 'addr' }
}

function personIn(address: string): PeerKey | undefined {
  const card = card_decode(address)
  try {
    return card.has_sign ? hex(card.sign) : undefined
  } finally {
    card.free()
  }
}

/** A stranger wrote it: without marks that turn text around, and no longer than a few lines. */
function cleaned(text: unknown): string {
  return typeof text === 'string' ? text.replace(/[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g, '').slice(0, MOST_TEXT) : ''
}

// Earlier answers

/** With what is known of the owner by now. */
function withPin(name: string, result: NameResult, warning?: Warning): NameResult {
  const pin = pins()[name]
  const { contact, warn = [], ...meta } = result.meta
  const warnings = new Set(warn)
  if (warning) warnings.add(warning)
  if (pin?.nos) warnings.add('newOwner')
  const person = pin && !pin.nos ? pin.contact ?? contact : undefined
  return {
    ...result,
    meta: {
      ...meta, warn: [...warnings], ...(pin?.nos ? { newOwnerSince: pin.nos } : {}), ...(person && isContact(person) ? { contact: person } : {}),
    },
  }
}

async function readCached(place: string): Promise<Cached | undefined> {
  try {
    const bytes = await nsIdb.get(place)
    return bytes ? (JSON.parse(dec(bytes)) as Cached) : undefined
  } catch {
    return undefined
  }
}

/** That nobody has a name is always asked anew, and so is what stands under it where nothing came: nothing proves that there is none. */
async function keepCached(place: string, name: string, result: NameResult, { state: owned, records }: Proven): Promise<void> {
  if (result.kind === 'not_found' || (result.kind === 'closed' && !records.length)) return void (await nsIdb.del(place))
  if (result.kind === 'unverified') return
  const { line: _line, ...kept } = result
  const cached: Cached = {
    name, result: kept, records: records.map(b64enc), at: now(), until: Math.min(now() + KEPT_MS, releaseAt(owned!.leaseUntil) * 1000),
  }
  await nsIdb.put(place, enc(JSON.stringify(cached)))
}

/** Answers live as long as it is known whom a name led to: with a person they go, and so do the oldest of many. */
export async function forgetAnswers(): Promise<void> {
  for (const place of await nsIdb.keys('rc:') ?? []) {
    const cached = await readCached(place)
    if (!cached || !pins()[cached.name]) await nsIdb.del(place)
  }
}

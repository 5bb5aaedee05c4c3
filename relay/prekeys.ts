/**
 * Prekeys of accounts: a signed base, and one-time keys that are handed out once each. Kept apart from queues and
 * mailboxes, which no relay may tie to an account.
 */
import { bytesEq } from '../src/base/bytes.ts'
import { bundleHolds, sha256 } from '../src/core/index.ts'
import {
  dayOf, decodeBundle, encodeBundle, REFUSAL, type Bundle, type RequestOf, type Response,
} from '../src/wire/index.ts'
import { unsigned } from './checks.ts'
import type { Client } from './client.ts'
import type { Handlers } from './handlers.ts'
import { NoRoom, type Announced, type Goods } from './links/goods.ts'
import { MAX_POOL_BYTES, merged, NO_POOL, readPool, replaced, sameKeys, without, writePool, type Pool } from './pool.ts'
import { refusal } from './refusal.ts'
import type { Setting } from './setting.ts'
import { CHECK, lasting, LITTLE } from './shares.ts'
import { recordKey, type Change } from './store.ts'

/** An account that published nothing for so long is taken for given up. */
const KEEP_DAYS = 365
/** The date is written anew only so often: an account that just connects leaves no trace on the disk. */
const RENEW_DAYS = 30

/** Clients make new keys every week. Who showed none here for so long may use other relays now, and open nothing sealed to these. */
const FRESH_DAYS = 14

/** A base reaches the other relays within this time. */
const PASS_ON_MS = 5000

const OK: Response = { kind: 'Ok' }

export class Prekeys {
  constructor(private readonly setting: Setting) {}

  readonly handlers: Handlers<'PublishBundle' | 'FetchBundle' | 'PrekeyCount' | 'BundleInfo' | 'ReplaceOneTime' | 'FetchInbox'> = {
    PublishBundle: { only: 'identity', price: CHECK, answer: (request, client) => this.publish(request, client) },
    FetchBundle: {
      only: 'identity',
      // Each uses up one of somebody's one-time keys.
      price: ({ account }) => (this.pool(account).keys.length ? { bundle: 1 } : LITTLE),
      answer: ({ account }) => this.fetch(account),
    },
    PrekeyCount: { only: 'identity', price: LITTLE, answer: ({ account }) => ({ kind: 'Count', count: this.pool(account).keys.length }) },
    BundleInfo: {
      price: ({ signature }) => (signature ? CHECK : LITTLE),
      answer: (request, client) => this.info(request, client),
    },
    ReplaceOneTime: { only: 'identity', price: CHECK, answer: (request) => this.replace(request) },
    FetchInbox: { only: 'identity', price: CHECK, answer: (request) => this.inbox(request) },
  }

  private async publish(request: RequestOf<'PublishBundle'>, client: Client): Promise<Response> {
    const { base, oneTime } = request
    const refused = unsigned(request, base.identity, this.setting.relayKey)
    if (refused) return refused
    const known = this.setting.accounts.getReadable(recordKey('b', base.identity))
    const bytes = encodeBundle({ ...base, oneTime: undefined })
    if (!known && !client.pays(lasting(bytes.length + MAX_POOL_BYTES))) return refusal(REFUSAL.busy)
    const changes: Change[] = []
    // An older base than ours is answered like a newer one: the client then compares, and heals by itself.
    if (!known || (base.prekeyId >= decodeBundle(known).prekeyId && !bytesEq(bytes, known))) {
      if (!bundleHolds(base)) return refusal('signature does not fit')
      changes.push(...this.baseChanges(base.identity, bytes))
    }
    const pool = this.pool(base.identity)
    const next = { ...pool, keys: merged(pool, oneTime) }
    const today = dayOf(this.setting.clock())
    if (changes.length || today - pool.day >= RENEW_DAYS || !sameKeys(next.keys, pool.keys)) {
      changes.push(poolChange(base.identity, { ...next, day: today }))
      await this.setting.accounts.commit(changes)
    }
    bytes.fill(0)
    return OK
  }

  /** One-time keys leave in random order: other relays hold the same ones, and a key used twice loses a first message. */
  private async fetch(account: Uint8Array): Promise<Response> {
    const base = await this.newestBase(account)
    // One-time keys belong to the base that came with them.
    const pool = base?.prekeyId === this.base(account)?.prekeyId ? this.pool(account) : NO_POOL
    if (!base || !pool.keys.length) return { kind: 'Bundle', bundle: base }
    const oneTime = pool.keys[Math.floor(this.setting.chance() * pool.keys.length)]!
    // Durable first, or a crash would hand it out again.
    await this.setting.accounts.commit([poolChange(account, without(pool, oneTime.id))])
    return { kind: 'Bundle', bundle: { ...base, oneTime } }
  }

  private async info(request: RequestOf<'BundleInfo'>, client: Client): Promise<Response> {
    const { account, signature } = request
    if (signature && client.anonymous) return refusal(REFUSAL.identityOnly)
    const refused = signature && unsigned(request, account, this.setting.relayKey)
    if (refused) return refused
    const { keys, sequence } = this.pool(account)
    const known = client.anonymous ? { pool: 0, sequence: 0 } : { pool: keys.length, sequence }
    const base = signature ? this.base(account) : await this.newestBase(account)
    return { kind: 'BundleInfo', base, ...known, queued: signature ? [...keys] : [] }
  }

  private async replace(request: RequestOf<'ReplaceOneTime'>): Promise<Response> {
    const { account, sequence, oneTime } = request
    const refused = unsigned(request, account, this.setting.relayKey)
    if (refused) return refused
    if (!this.base(account)) return refusal('publish a bundle first')
    const pool = this.pool(account)
    if (sequence <= pool.sequence) return refusal('a later replacement was applied')
    const day = dayOf(this.setting.clock())
    await this.setting.accounts.commit([poolChange(account, { ...replaced(pool, oneTime), sequence, day })])
    return OK
  }

  /** The inbox of an account is retired: nothing lies in it. */
  private inbox(request: RequestOf<'FetchInbox'>): Response {
    return unsigned(request, request.account, this.setting.relayKey)
      ?? { kind: 'Envelopes', envelopes: [], deferred: new Uint8Array(0), held: new Uint8Array(0) }
  }

  baseOf(account: Uint8Array): Uint8Array | undefined {
    return this.setting.accounts.getReadable(recordKey('b', account))
  }

  private async takeBase(bytes: Uint8Array, from: Uint8Array): Promise<boolean> {
    const base = decodeBundle(bytes)
    if (base.oneTime || !bundleHolds(base)) return false
    const known = this.baseOf(base.identity)
    if (known && !isNewer(bytes, known)) return true
    if (!known && !this.setting.links.payer(from).pays(lasting(bytes.length))) throw new NoRoom()
    const pool = { ...this.pool(base.identity), day: dayOf(this.setting.clock()) }
    await this.setting.accounts.commit([...this.baseChanges(base.identity, bytes, from), poolChange(base.identity, pool)])
    return true
  }

  /** Other relays hear of it at a time of its own, so that nothing ties an account to the queues that came with it. */
  private baseChanges(account: Uint8Array, bytes: Uint8Array, from?: Uint8Array): Change[] {
    const delayMs = this.setting.chance() * PASS_ON_MS
    const reference = { box: account.slice(0, 16), id: sha256(bytes).slice(0, 16) }
    return [
      { key: recordKey('b', account), value: bytes.slice() },
      ...this.setting.links.outboxes.accounts.lines('base', reference, { from, bytes, delayMs }),
    ]
  }

  private async *bases(box?: Uint8Array): AsyncGenerator<Announced> {
    for await (const some of this.setting.accounts.entries(recordKey('b', ...(box ? [box] : [])))) {
      for (const [key, bytes] of some) yield { box: key.slice(1, 17), id: sha256(bytes).slice(0, 16), bytes }
    }
  }

  /** What relays pass on to each other: who somebody is, and none of his one-time keys. */
  readonly goods: { base: Goods } = {
    base: {
      knows: () => false,
      take: (bytes, from) => this.takeBase(bytes, from),
      held: (box) => this.bases(box),
    },
  }

  async expire(): Promise<void> {
    const today = dayOf(this.setting.clock())
    for await (const some of this.setting.accounts.entries(recordKey('p'))) {
      const silent = some.filter(([, value]) => readPool(value).day + KEEP_DAYS < today)
      const changes = silent.flatMap(([key]) => [{ key: recordKey('b', key.subarray(1)) }, { key }])
      if (changes.length) await this.setting.accounts.commit(changes)
    }
  }

  private base(account: Uint8Array): Bundle | undefined {
    const value = this.setting.accounts.getReadable(recordKey('b', account))
    return value && decodeBundle(value)
  }

  /** For somebody else. */
  private async newestBase(account: Uint8Array): Promise<Bundle | undefined> {
    const base = this.base(account)
    if (base && dayOf(this.setting.clock()) - this.pool(account).day <= FRESH_DAYS) return base
    const found = await this.setting.links.findBase(account)
    return found && found.prekeyId > (base?.prekeyId ?? -1) ? found : base
  }

  private pool(account: Uint8Array): Pool {
    const value = this.setting.accounts.getReadable(recordKey('p', account))
    return value ? readPool(value) : NO_POOL
  }
}

/** Two bases of one generation have one order everywhere, or relays would give them to each other for ever. */
function isNewer(bytes: Uint8Array, known: Uint8Array): boolean {
  const [one, other] = [decodeBundle(bytes), decodeBundle(known)]
  const order = one.prekeyId - other.prekeyId || (one.pq?.generation ?? -1) - (other.pq?.generation ?? -1)
  return (order || Buffer.compare(bytes, known)) > 0
}

const poolChange = (account: Uint8Array, pool: Pool): Change => ({ key: recordKey('p', account), value: writePool(pool) })

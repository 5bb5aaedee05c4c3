/**
 * Prekeys of accounts: a signed base, and one-time keys that are handed out once each. Kept apart from queues and
 * mailboxes, which no relay may tie to an account.
 */
import { bytesEq } from '../src/base/bytes.ts'
import { bundleHolds } from '../src/core/index.ts'
import {
  dayOf, decodeBundle, encodeBundle, MAX_ONE_TIME_KEYS, REFUSAL, type Bundle, type OneTimeKey, type RequestOf,
  type Response,
} from '../src/wire/index.ts'
import type { Client } from './client.ts'
import { refusal } from './refusal.ts'
import type { Setting } from './setting.ts'
import { recordKey, type Change } from './store.ts'

/** An account that published nothing for so long is taken for given up. */
const KEEP_DAYS = 365
/** The date is written anew only so often: an account that just connects leaves no trace on the disk. */
const RENEW_DAYS = 30
/** Ids grow, so beyond so many used ones the lowest stand for all below them. */
const MAX_USED = 1024

const OK: Response = { kind: 'Ok' }

interface Pool {
  day: number
  /** Number of the last replacement of the whole pool. */
  sequence: number
  /** Ids that were handed out and never return; all below `usedBelow` count as handed out. */
  used: number[]
  usedBelow: number
  keys: OneTimeKey[]
}

export class Prekeys {
  constructor(private readonly setting: Setting) {}

  async publish(request: RequestOf<'PublishBundle'>, client: Client): Promise<Response> {
    const { base, oneTime } = request
    const refused = this.setting.checks.refuse(request, base.identity, client)
    if (refused) return refused
    const known = this.setting.accounts.get(recordKey('b', base.identity))
    const bytes = encodeBundle({ ...base, oneTime: undefined })
    if (!known && !this.setting.mayKeep(bytes.length + MOST_POOL_BYTES, client)) return refusal(REFUSAL.busy)
    const changes: Change[] = []
    // An older base than ours is answered like a newer one: the client then compares, and heals by itself.
    if (!known || (base.prekeyId >= decodeBundle(known).prekeyId && !bytesEq(bytes, known))) {
      if (!bundleHolds(base)) return refusal('signature does not fit')
      changes.push({ key: recordKey('b', base.identity), value: bytes })
    }
    const pool = this.pool(base.identity)
    const merged = { ...pool, keys: merge(pool, oneTime) }
    const today = dayOf(this.setting.clock())
    if (changes.length || today - pool.day >= RENEW_DAYS || !sameKeys(merged.keys, pool.keys)) {
      changes.push(write(base.identity, { ...merged, day: today }))
      await this.setting.accounts.commit(changes)
    }
    bytes.fill(0)
    return OK
  }

  count(account: Uint8Array): Response {
    return { kind: 'Count', count: this.pool(account).keys.length }
  }

  /** One-time keys leave in random order: other relays hold the same ones, and a key used twice loses a first message. */
  async fetch(account: Uint8Array, client: Client): Promise<Response> {
    const base = this.base(account)
    if (!base) return { kind: 'Bundle' }
    if (!client.share.takes('bundle')) return refusal(REFUSAL.rateLimited)
    const pool = this.pool(account)
    if (!pool.keys.length) return { kind: 'Bundle', bundle: base }
    const oneTime = pool.keys[Math.floor(this.setting.chance() * pool.keys.length)]!
    const keys = pool.keys.filter((one) => one !== oneTime)
    // Durable first, or a crash would hand it out again.
    await this.setting.accounts.commit([write(account, { ...use(pool, oneTime.id), keys })])
    return { kind: 'Bundle', bundle: { ...base, oneTime } }
  }

  info(request: RequestOf<'BundleInfo'>, client: Client): Response {
    const { account, signature } = request
    const refused = signature && this.setting.checks.refuse(request, account, client)
    if (refused) return refused
    const { keys, sequence } = this.pool(account)
    const known = client.anonymous ? { pool: 0, sequence: 0 } : { pool: keys.length, sequence }
    return { kind: 'BundleInfo', base: this.base(account), ...known, queued: signature ? keys : [] }
  }

  async replace(request: RequestOf<'ReplaceOneTime'>, client: Client): Promise<Response> {
    const { account, sequence, oneTime } = request
    const refused = this.setting.checks.refuse(request, account, client)
    if (refused) return refused
    if (!this.base(account)) return refusal('publish a bundle first')
    const pool = this.pool(account)
    if (sequence <= pool.sequence) return refusal('a later replacement was applied')
    const keys = merge({ ...pool, keys: [] }, oneTime)
    await this.setting.accounts.commit([write(account, { ...pool, keys, sequence, day: dayOf(this.setting.clock()) })])
    return OK
  }

  /** The inbox of an account is retired: nothing lies in it. */
  inbox(request: RequestOf<'FetchInbox'>, client: Client): Response {
    return this.setting.checks.refuse(request, request.account, client)
      ?? { kind: 'Envelopes', envelopes: [], deferred: new Uint8Array(0), held: new Uint8Array(0) }
  }

  async expire(): Promise<void> {
    const today = dayOf(this.setting.clock())
    for await (const some of this.setting.accounts.entries(recordKey('p'))) {
      const silent = some.filter(([, value]) => read(value).day + KEEP_DAYS < today)
      if (silent.length) await this.setting.accounts.commit(silent.flatMap(([own]) => [{ key: own }, { key: recordKey('b', own.subarray(1)) }]))
    }
  }

  private base(account: Uint8Array): Bundle | undefined {
    const value = this.setting.accounts.get(recordKey('b', account))
    return value && decodeBundle(value)
  }

  private pool(account: Uint8Array): Pool {
    const value = this.setting.accounts.get(recordKey('p', account))
    return value ? read(value) : { day: 0, sequence: 0, used: [], usedBelow: 0, keys: [] }
  }
}

/** The newest publication knows best which key an id has. */
function merge({ used, usedBelow, keys }: Pool, published: readonly OneTimeKey[]): OneTimeKey[] {
  const byId = new Map([...keys, ...published].map((one) => [one.id, one]))
  for (const id of byId.keys()) if (id < usedBelow || used.includes(id)) byId.delete(id)
  return [...byId.values()].sort((a, b) => a.id - b.id).slice(-MAX_ONE_TIME_KEYS)
}

function use(pool: Pool, id: number): Pool {
  const used = [...pool.used, id].sort((a, b) => a - b)
  if (used.length <= MAX_USED) return { ...pool, used }
  return { ...pool, used: used.slice(1), usedBelow: used[0]! + 1 }
}

const sameKeys = (some: readonly OneTimeKey[], others: readonly OneTimeKey[]): boolean =>
  some.length === others.length && some.every(({ id, key }, i) => others[i]!.id === id && bytesEq(others[i]!.key, key))


const HEAD = 16
const KEY_RECORD = 36
const MOST_POOL_BYTES = HEAD + MAX_USED * 4 + MAX_ONE_TIME_KEYS * KEY_RECORD

function write(account: Uint8Array, { day, sequence, used, usedBelow, keys }: Pool): Change {
  const value = new Uint8Array(HEAD + used.length * 4 + keys.length * KEY_RECORD)
  const view = new DataView(value.buffer)
  view.setUint16(0, day)
  view.setFloat64(2, sequence)
  view.setUint32(10, usedBelow)
  view.setUint16(14, used.length)
  used.forEach((id, i) => view.setUint32(HEAD + i * 4, id))
  const keysAt = HEAD + used.length * 4
  keys.forEach(({ id, key }, i) => {
    view.setUint32(keysAt + i * KEY_RECORD, id)
    value.set(key, keysAt + i * KEY_RECORD + 4)
  })
  return { key: recordKey('p', account), value }
}

function read(value: Uint8Array): Pool {
  const view = new DataView(value.buffer, value.byteOffset, value.length)
  const used = Array.from({ length: view.getUint16(14) }, (_, i) => view.getUint32(HEAD + i * 4))
  const keys: OneTimeKey[] = []
  for (let at = HEAD + used.length * 4; at < value.length; at += KEY_RECORD) {
    keys.push({ id: view.getUint32(at), key: value.subarray(at + 4, at + KEY_RECORD) })
  }
  return { day: view.getUint16(0), sequence: view.getFloat64(2), used, usedBelow: view.getUint32(10), keys }
}

/** The one-time keys of one account, as a relay keeps them: which are left, and which may never come back. */
import { bytesEq } from '../src/base/bytes.ts'
import { MAX_ONE_TIME_KEYS, type OneTimeKey } from '../src/wire/index.ts'

/** Ids grow, so beyond so many used ones the lowest stand for all below them. */
const MAX_USED = 1024

export interface Pool {
  /** Of the last publication. */
  day: number
  /** Number of the last replacement of the whole pool. */
  sequence: number
  /** Ids that were handed out; all below `usedBelow` count as handed out. */
  used: readonly number[]
  usedBelow: number
  keys: readonly OneTimeKey[]
}

export const NO_POOL: Pool = { day: 0, sequence: 0, used: [], usedBelow: 0, keys: [] }

/** The keys of a pool after a publication, which knows best which key an id has. What was handed out stays away. */
export function merged({ used, usedBelow, keys }: Pool, published: readonly OneTimeKey[]): OneTimeKey[] {
  const byId = new Map([...keys, ...published].map((one) => [one.id, one]))
  for (const id of byId.keys()) if (id < usedBelow || used.includes(id)) byId.delete(id)
  return [...byId.values()].sort((a, b) => a.id - b.id).slice(-MAX_ONE_TIME_KEYS)
}

/**
 * The pool that its owner put in place of the old one. An id that he leaves out below his highest one is used up: a
 * publication of earlier days, which anybody can send again, must not bring it back.
 */
export function replaced(pool: Pool, published: readonly OneTimeKey[]): Pool {
  if (!published.length) return { ...pool, keys: [] }
  const ids = published.map(({ id }) => id).sort((a, b) => a - b)
  const highest = ids.at(-1)!
  const open = new Set(ids.filter((id) => !pool.used.includes(id)))
  const used = pool.used.filter((id) => id >= highest)
  const lowest = Math.max(pool.usedBelow, ids[0]!)
  let id = highest - 1
  for (; id >= lowest && used.length < MAX_USED; id--) if (!open.has(id)) used.push(id)
  const next = { ...pool, keys: [], used: used.sort((a, b) => a - b), usedBelow: id + 1 }
  return { ...next, keys: merged(next, published) }
}

/** The pool after one of its keys was handed out. */
export function without(pool: Pool, id: number): Pool {
  const keys = pool.keys.filter((one) => one.id !== id)
  const used = [...pool.used, id].sort((a, b) => a - b)
  if (used.length <= MAX_USED) return { ...pool, keys, used }
  return { ...pool, keys, used: used.slice(1), usedBelow: used[0]! + 1 }
}

export const sameKeys = (some: readonly OneTimeKey[], others: readonly OneTimeKey[]): boolean =>
  some.length === others.length && some.every(({ id, key }, i) => others[i]!.id === id && bytesEq(others[i]!.key, key))

const HEAD = 16
const KEY_RECORD = 36
export const MAX_POOL_BYTES = HEAD + MAX_USED * 4 + MAX_ONE_TIME_KEYS * KEY_RECORD

export function writePool({ day, sequence, used, usedBelow, keys }: Pool): Uint8Array {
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
  return value
}

export function readPool(value: Uint8Array): Pool {
  const view = new DataView(value.buffer, value.byteOffset, value.length)
  const used = Array.from({ length: view.getUint16(14) }, (_, i) => view.getUint32(HEAD + i * 4))
  const keys: OneTimeKey[] = []
  for (let at = HEAD + used.length * 4; at < value.length; at += KEY_RECORD) {
    keys.push({ id: view.getUint32(at), key: value.subarray(at + 4, at + KEY_RECORD) })
  }
  return { day: view.getUint16(0), sequence: view.getFloat64(2), used, usedBelow: view.getUint32(10), keys }
}

/**
 * Servers that may write under an own domain, each at a place of its own, and the one that may renew a name. An edit waits in the
 * name's record until a certificate has brought it into the registry.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { randomBytes } from '../../core/index.ts'
import { readServerCode, standingOf } from '../../registry/index.ts'
import type { Servers as Shown } from '../types.ts'
import { asWriter } from './keys.ts'
import { seconds, type KeptName } from './record.ts'

type Hex = string

export const MOST_SERVERS = 4
/** After so many certificates that had no effect the owner has to look. */
export const MOST_TRIES = 4
const SEEN_S = 2 * 3600
const NOBODY = '0'.repeat(64)

export interface Servers {
  lanes: Hex[]
  renewer?: Hex
}

/** A revoked place in the middle stays taken, so that the servers behind it keep their numbers. Nobody has this key. */
const deadKey = (): Hex => `00de${hex(randomBytes(30))}`
export const isDead = (key: Hex): boolean => /^00de[0-9a-f]{60}$/.test(key)

/** As the owner wants it. */
export const serversOf = ({ servers, held }: Pick<KeptName, 'servers' | 'held'>): Servers =>
  servers ?? { lanes: held?.lanes ?? [], ...(held?.renewer && held.renewer !== NOBODY ? { renewer: held.renewer } : {}) }

export const hasServers = (name: KeptName): boolean => {
  const { lanes, renewer } = serversOf(name)
  return !!renewer || (name.zone !== 'nick' && lanes.some((key) => !isDead(key)))
}

/** Whether the registry says what the owner wants. A username's own place is the device's. */
export function isInForce({ zone, servers, held }: KeptName): boolean {
  if (!servers || !held) return !servers
  const isSame = zone === 'nick' || servers.lanes.join() === held.lanes?.join()
  return isSame && (servers.renewer ?? NOBODY) === (held.renewer ?? NOBODY)
}

/** What the registry says holds from here on, unless a certificate is still out that says something else. */
export function settleServers(name: KeptName): void {
  if (!name.certificate && isInForce(name)) delete name.servers
}

/** For its next certificate. A person's profile is written by this device alone. */
export function writersOf(master: Uint8Array, name: KeptName): { lanes: Uint8Array[]; renewKeyHash: Uint8Array } {
  const { lanes, renewer = NOBODY } = serversOf(name)
  return { lanes: name.zone === 'nick' ? [asWriter(master, name, ({ hash }) => hash)] : lanes.map(unhex), renewKeyHash: unhex(renewer) }
}

export const keyName = (key: Hex): string => `${key.slice(0, 4)}…`

type Read = { ok: true; key: Hex } | { err: string }

/** What a pasted text grants. */
export function readServer(text: string, role: 'op' | 'renew'): Read {
  try {
    const code = readServerCode(text)
    return code.role === role ? { ok: true, key: hex(code.keyHash) } : { err: role === 'op' ? 'errRole' : 'badRenewer' }
  } catch {
    return { err: role === 'op' ? 'errBad' : 'badRenewer' }
  }
}

export function withServer({ lanes, ...others }: Servers, key: Hex): Servers | undefined {
  if (lanes.includes(key)) return { lanes, ...others }
  return lanes.filter((one) => !isDead(one)).length < MOST_SERVERS ? withKey() : undefined

  function withKey(): Servers {
    // Behind all others where there is room, and else where one was revoked.
    const free = lanes.length < MOST_SERVERS ? lanes.length : lanes.findIndex(isDead)
    return { ...others, lanes: Object.assign([...lanes], { [free]: key }) }
  }
}

export function withoutServer({ lanes, ...others }: Servers, at: number): Servers | undefined {
  if (!lanes[at] || isDead(lanes[at])) return undefined
  const left = lanes.map((key, i) => (i === at ? deadKey() : key))
  while (left.length && isDead(left.at(-1)!)) left.pop()
  return { ...others, lanes: left }
}

/** What goes on of it: `isSending` while a certificate is in work. */
export function shownServers(name: KeptName, isSending: boolean): Shown {
  const { lanes, renewer } = serversOf(name)
  const { certificate, held } = name
  const hasFailed = (certificate?.tries ?? 0) >= MOST_TRIES
  // One that is out may still bring what its owner has taken back since; after some hours it was lost.
  const isOpen = !!name.servers && !!certificate && seconds() - certificate.at < SEEN_S
  // Nobody was there to extend it: its servers write nothing until the next one, and a name that is lost soon gets none.
  const isOver = !!held && held.certificateEnd <= seconds()
  const isOwed = isOver && hasServers(name) && ['lease', 'grace'].includes(standingOf(held.leaseUntil, seconds()))
  const standing = isInForce(name) && !isOpen && !isOwed ? 'ok' : isSending ? 'sending' : hasFailed ? 'failed' : certificate && !certificate.stayed ? 'sent' : 'queued'
  return {
    lanes: lanes.flatMap((key, lane) => (isDead(key) ? [] : [{ lane, key: keyName(key) }])), standing,
    ...(renewer ? { renewer: keyName(renewer) } : {}), ...(held && !isOver ? { until: held.certificateEnd } : {}),
  }
}

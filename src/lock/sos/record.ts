/**
 * What the emergency password needs to warn somebody: an alert that was sealed while the account was open, and the relays
 * it goes to. Lies outside the sealed record, in two halves. The alert opens with the device secret alone, since at the
 * locked screen there is no other key. It shows the contact's queue and its write token: whoever knows their address knows who
 * they are. The address itself and what the alert says open only with the account's key too.
 */
import { dec, enc, hex, unhex, wipeBytes } from '../../base/bytes.ts'
import { device } from '../../base/device.ts'
import { open_local, seal_local } from '../../core/index.ts'
import { currentServersText, netTransport, type NetTransport } from '../../net/index.ts'
import type { Hex } from '../../state/types.ts'
import { keys } from '../../vault/index.ts'
import { ports } from '../ports.ts'

export const SOS = 'zelna_sos'
const MODES: readonly unknown[] = ['auto', 'clearnet', 'ygg-only'] satisfies NetTransport[]

export interface SosNet {
  /** The relay list, as configured when the alert was made. Whoever holds the locked device could rewrite the plain one. */
  specs: string
  /** The overlay table of a shell's engine. */
  ygg: string
  tr: NetTransport
  /** Relays to borrow while none of the others answers. */
  lent: string
}
export interface Sos extends Partial<SosNet> {
  /** The ready request; empty while there is none that could arrive. */
  alert?: Hex
  /** The same words, sealed weeks ago: whoever went back to a copy of their account has no newer keys. The newest first. */
  earlier?: { alert: Hex; madeAt: number }[]
  /** Names the call: of several that open only one is shown. */
  mid?: Hex
  addr?: string
  msg?: string
  /** The contact's identity key. */
  sign?: Hex
  /** Names the queue and the keys of theirs that it was made for, and when. */
  made?: string
  madeAt?: number
  /** When a relay was last asked whether that queue still stands, and whether it is gone. */
  askedAt?: number
  gone?: boolean
  /** The half with the address did not open: storing this again would lose it. */
  metaErr?: boolean
}

/** Sealed for an inbox that relays have retired: they would drop it. */
export const sosAlertDead = (alert: string | undefined): boolean => !!alert?.startsWith('04')

/** All that leave together. */
export const alertsOf = ({ alert, earlier = [] }: Pick<Sos, 'alert' | 'earlier'>): Hex[] => (alert ? [alert, ...earlier.map((one) => one.alert)] : [])

/** Of this page's life. */
export const sosRun = {
  /** The stored record doesn't open, or can't be sealed again, with the keys held now. */
  keyErr: false,
  /** Raised by whatever the person changes: an alert that was being made for the earlier choice is then dropped. */
  gen: 0,
  /** Why a known contact's full address did not help, while relays answered. */
  rebindErr: '',
}

/** The network as the record binds it, or as it is now. */
export const sosNetBind = (record: Partial<SosNet>): SosNet => ({
  specs: record.specs || currentServersText(),
  ygg: record.ygg || ports.engine.overlayTable(),
  tr: MODES.includes(record.tr) ? record.tr! : netTransport(),
  lent: record.lent ?? '',
})

const write = (value: unknown): Uint8Array => enc(JSON.stringify(value))
const read = (bytes: Uint8Array): Sos => JSON.parse(dec(bytes)) as Sos

/** `next`: a device secret that is about to take the place of the one held now. Under both, no moment is without an alert. */
export function storeSos(record: Sos, next?: Uint8Array): boolean {
  const { deviceSecret, vaultKey } = keys
  if (!deviceSecret || !vaultKey) return false
  if (record.metaErr) {
    console.warn('[sos] refused to re-seal a record whose address/message half did not open')
    return false
  }
  const { alert = '', earlier, addr = '', msg = '', sign = '', mid, made, madeAt, askedAt, gone } = record
  const under = (secret: Uint8Array): Halves => ({
    a: hex(seal_local(secret, write({ alert, earlier, ...sosNetBind(record) }))),
    m: hex(seal_local(vaultKey, seal_local(secret, write({ addr, msg, sign, mid, made, madeAt, askedAt, gone })))),
  })
  try {
    device.put(SOS, JSON.stringify({ ...under(deviceSecret), ...(next && { next: under(next) }) } satisfies Stored))
  } catch {
    // A store that an account has nearly filled may still take the newest.
    return !!record.earlier?.length && storeSos({ ...record, earlier: [] }, next)
  }
  sosRun.keyErr = false
  return true
}

/**
 * Null when there is none, or none that opens. Never rewrites what is stored. An address half that does not open under the
 * account's own key raises, unless `soft`.
 */
export function loadSos({ soft = false } = {}): Sos | null {
  const stored = device.get(SOS)
  const { deviceSecret, vaultKey } = keys
  if (!deviceSecret || !stored) return null
  if (!stored.startsWith('{')) return openBare(stored, deviceSecret)
  const halves = storedHalves(deviceSecret)
  if (!halves) return null
  let record: Sos
  try {
    record = read(open_local(deviceSecret, unhex(halves.a)))
  } catch {
    sosRun.keyErr = true
    return null
  }
  if (!vaultKey || !halves.m) return record
  try {
    const contact = read(open_local(deviceSecret, open_local(vaultKey, unhex(halves.m))))
    sosRun.keyErr = false
    return { ...record, ...contact }
  } catch {
    const marked = { ...record, metaErr: true }
    // At the locked screen it can't open, and a line in the console would be a trace of what comes next.
    if (vaultKey === deviceSecret && !keys.vaultSaltHex) return marked
    sosRun.keyErr = true
    console.warn('[sos] the address/message half does not open with the current vault key (wrong key)')
    if (!soft) throw new Error('sos-meta-wrong-key')
    return marked
  }
}

/** The oldest form: everything under the device secret. */
function openBare(stored: Hex, deviceSecret: Uint8Array): Sos | null {
  try {
    return read(open_local(deviceSecret, unhex(stored)))
  } catch {
    return null
  }
}

/** After an unlock: the oldest form becomes the one in two halves. */
export function migrateSos(): void {
  const stored = device.get(SOS)
  if (!stored || stored.startsWith('{') || !keys.deviceSecret || !keys.vaultKey) return
  const record = openBare(stored, keys.deviceSecret)
  if (record) storeSos(record)
}

/** Seals a record that was loaded before a change of keys under those held now. */
export function sosReseal(record: Sos | null | undefined, where: string, next?: Uint8Array): void {
  if (!record || record.metaErr || storeSos(record, next)) return
  sosRun.keyErr = true
  console.warn(`[sos] re-seal ${where} failed — the address/message half no longer opens`)
}

export function clearSos(): void {
  device.remove(SOS)
  sosRun.keyErr = false
  sosRun.gen++
}

/** The alert follows another transport or overlay table, and keeps its relay list. */
export function sosRebindNet(): void {
  if (!device.get(SOS)?.startsWith('{')) return
  try {
    const record = loadSos()
    if (record?.alert && record.addr) storeSos({ ...record, ygg: undefined, tr: undefined })
  } catch {
    // The wrong key was noted.
  }
}

// ── Another device secret ────────────────────────────────────────────────────────────────────────────────────────

interface Halves {
  /** Under the device secret. */
  a: Hex
  /** Under the device secret, and then the account's key: without a password these are one. */
  m?: Hex
}
interface Stored extends Halves {
  next?: Halves
}
/** Those that this secret opens; where it opens none, the ones of the secret that it should be. */
function storedHalves(secret: Uint8Array): Halves | undefined {
  try {
    const { next, ...halves } = JSON.parse(device.get(SOS) ?? '') as Stored
    if (!halves.a) return undefined
    return next && !opens(secret, halves) ? next : halves
  } catch {
    return undefined
  }
}

function opens(secret: Uint8Array, { a }: Halves): boolean {
  try {
    wipeBytes(open_local(secret, unhex(a)))
    return true
  } catch {
    return false
  }
}

/** Undefined: there is no alert to try it on. */
export function opensAlert(secret: Uint8Array): boolean | undefined {
  const halves = storedHalves(secret)
  return halves && opens(secret, halves)
}

/** Of an account without a password: the alert follows the secret under which it can still be read, or stays as it is. */
export function sosFollow(from: Uint8Array, to: Uint8Array): void {
  const halves = storedHalves(from)
  if (!halves || opensAlert(to)) return
  try {
    const a = hex(seal_local(to, open_local(from, unhex(halves.a))))
    const m = halves.m && hex(seal_local(to, seal_local(to, open_local(from, open_local(from, unhex(halves.m))))))
    device.set(SOS, JSON.stringify({ ...halves, a, ...(m ? { m } : {}) }))
  } catch {
    // It belongs to neither.
  }
}

/**
 * What this device still owes the relays: acknowledgements of opened envelopes, and marks that ask relays to keep the
 * mailboxes of accepted contacts for long. The queues live in the core; this file owns their life and their saved form.
 */
import { hex, unhex } from '../../base/bytes.ts'
import { signal } from '../../base/signal.ts'
import { now } from '../../base/time.ts'
import { delivery_v2, Mail2Acks, Mail2Holds } from '../../core/index.ts'
import { relays, verSettled } from '../../net/index.ts'
import type { RelayEntry } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { neighbours } from '../ports.ts'

export interface MailState {
  /** Acknowledgements, and the hold marks' plan. */
  q: Mail2Acks
  h: Mail2Holds
  /** When this client was last online, to five minutes; 0 never. */
  on: number
  /** Per contact the session and first counter the marks were last planned for. */
  hb: Record<PeerKey, { s: Hex; f: number }>
  /** Days each relay said it keeps mail, heard since coming online. */
  keep: Map<Hex, number>
}

/** `raw`: what an account stored under the older delivery carries, handed back unchanged. */
export const mail = { m2: null as MailState | null, raw: undefined as unknown, invisibleSwitches: 0 }

/** A cell or mark was added, settled or put back: the one timer that sends them looks again. */
export const mailMoved = signal()

interface StoredMail {
  q?: Hex
  h?: Hex
  on?: number
  hb?: MailState['hb']
  f2?: unknown
}

/** Anything unreadable starts empty: at worst an envelope is acknowledged late or a mark goes twice. */
export function m2Load(stored?: unknown): void {
  if (!delivery_v2()) {
    mail.raw = stored && typeof stored === 'object' ? stored : undefined
    return
  }
  mail.m2?.q.free()
  mail.m2?.h.free()
  const j = (stored && typeof stored === 'object' ? stored : {}) as StoredMail
  mail.m2 = {
    q: restored(j.q, (bytes) => Mail2Acks.restore(bytes, now())) ?? new Mail2Acks(),
    h: restored(j.h, (bytes) => Mail2Holds.restore(bytes)) ?? new Mail2Holds(),
    on: Number(j.on) || 0,
    hb: j.hb && typeof j.hb === 'object' ? j.hb : {},
    keep: new Map(),
  }
  neighbours.fileMailLoaded(j.f2)
  m2Inv()
}

function restored<T>(stored: unknown, restore: (bytes: Uint8Array) => T): T | undefined {
  try {
    return typeof stored === 'string' ? restore(unhex(stored)) : undefined
  } catch {
    return undefined
  }
}

let plan: { bytes: Uint8Array; text: Hex } | undefined
/** Hundreds of kilobytes for an account with many people, and the same ones at most saves. */
function planText(bytes: Uint8Array): Hex {
  if (plan?.bytes !== bytes) plan = { bytes, text: hex(bytes) }
  return plan.text
}

/**
 * The record's `m2` field; nothing leaves it out. It also holds what has no field of its own and keeps its place: who hides
 * (`inv`), and every file on its way (`f2`).
 */
export function m2Vault(): object | undefined {
  if (!delivery_v2()) return mail.raw as object | undefined
  const { m2 } = mail
  if (!m2) return undefined
  try {
    const f2 = neighbours.fileMailSaved()
    const inv = state.selfStatus === 'invisible' && { inv: 1 }
    return { q: hex(m2.q.export()), h: planText(m2.h.export()), on: m2.on, hb: m2.hb, ...inv, ...(f2 !== undefined && { f2 }) }
  } catch {
    return undefined
  }
}

/** Brings both queues in line with the own status. While invisible nothing is acknowledged, also not afterwards. */
export function m2Inv(): void {
  const on = state.selfStatus === 'invisible'
  mail.m2?.q.setInvisible(on)
  mail.m2?.h.setInvisible(on, now())
}

/** Whose acknowledgement or mark it is: gone with the contact, and with the session. */
export const m2Owner = (peer: PeerKey, sid: Hex | null | undefined): string => `${peer}|${sid ?? ''}`

/** Relays that may carry mail traffic now: their version is known on the very socket. */
export const m2Live = (): RelayEntry[] => relays.filter((relay) => relay.anonCh.ready() && verSettled(relay))

/** Lifetimes of disappearing messages: what the chat's timer codes mean, and which of two timers holds. */
import { t } from '../../base/text.ts'
import { now } from '../../base/time.ts'
import { state } from '../../state/state.ts'
import type { Contact, Message, PeerKey } from '../../state/types.ts'

/** Seconds by timer code; the code travels with the text and stands in the contact as its chat timer. */
export const TTL_SECS: readonly number[] = [0, 30, 60, 3600, 86_400, 604_800]
export const TTL_KEYS: readonly string[] = ['', 'ttl.l30s', 'ttl.l1m', 'ttl.l1h', 'ttl.l1d', 'ttl.l1w']
/** Seconds after viewing, by position on the dial. */
export const VIEW_TTL_SECS: readonly number[] = [0, 10, 15, 30, 45, 60]

export const ttlShort = (code: number): string => (TTL_KEYS[code] ? t(TTL_KEYS[code]) : '')
export const ttlLabel = (code: number): string => (TTL_KEYS[code] ? '⏱' + t(TTL_KEYS[code]) : '')
/** Milliseconds, although its name speaks of seconds; 0 for a code without a lifetime. */
export const secsForTtl = (code: number): number => (TTL_SECS[code] ?? 0) * 1000
export const expiryFor = (code: number): number => (secsForTtl(code) ? now() + secsForTtl(code) : 0)

/** The shorter of the sender's timer and the own chat timer: a peer's longer one must not outlive the own choice. */
export function inboundTtlMs(key: PeerKey, senderMs: number): number {
  const own = secsForTtl(state.contacts[key]?.disappearTtl ?? 0)
  if (!(senderMs > 0)) return own
  return own ? Math.min(senderMs, own) : senderMs
}

/** Bots never say that they read, so nothing can start on their side by being seen. */
export const supportsRead = (c: Contact | undefined): boolean => !!c && !c.saved && !c.bot

/** The one computation behind the painted bubble, the live send, the outbox and a retry. */
export function ttlWireFor(key: PeerKey, viewTtl = 0): { ttlWire: number; addExp: number; useView: boolean } {
  const c = state.contacts[key]
  const useView = viewTtl > 0 && supportsRead(c)
  const code = c?.disappearTtl ?? 0
  return { ttlWire: useView ? viewTtl : code, addExp: useView ? 0 : expiryFor(code), useView }
}

/** What an own text was written with, whatever its chat's timer is by now. */
export function timerOf({ ttlMs = 0, ttlView }: Message): { ttl: number; view: boolean } {
  const seconds = Math.round(ttlMs / 1000)
  const view = !!ttlView && seconds > 0
  return { ttl: view ? seconds : Math.max(0, TTL_SECS.indexOf(seconds)), view }
}

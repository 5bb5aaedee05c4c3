/**
 * The phone watches its mailboxes while the client is closed, and must know what is worth ringing for. Each contact gets a
 * secret key for that, and it is taken back when notices go off.
 */
import { gConcat, hex, unhex, ZERO32 } from '../base/bytes.ts'
import { shellOffers } from '../base/shell.ts'
import { HOUR_MS, now } from '../base/time.ts'
import { BELL, BELL_VER, CAP_BELL, established, isBot, sessionSeedHex } from '../messaging/index.ts'
import { notifyEnabled } from '../platform/index.ts'
import { state } from '../state/state.ts'
import type { Contact, PeerKey } from '../state/types.ts'

const BELL_RETRY_MS = 24 * HOUR_MS

export const watchWanted = (): boolean => shellOffers('ZelnaVault.watchSet') && notifyEnabled()

/** What a frame to this peer would set now; null when none is due. */
function bellDue(key: PeerKey): NonNullable<Contact['bellTx']> | null {
  const c = state.contacts[key]
  if (!shellOffers('ZelnaVault.watchSet') || state.migrated || !c || c.saved || c.blocked || c.unknown || isBot(key) || !established(key)) return null
  const on = watchWanted() ? 1 : 0
  const last = c.bellTx
  if (!on && !last?.on) return null
  const s = sessionSeedHex(state.sessions[key])?.slice(0, 16)
  if (!s) return null
  const cap = (c.caps ?? 0) & CAP_BELL ? 1 : 0
  // An older build drops the frame unread: once a day it is told again.
  if (last?.s === s && last.on === on && (last.cap || (!cap && now() - last.at < BELL_RETRY_MS))) return null
  return { s, on, cap: on ? cap : 1, at: now() }
}

export function bell(key: PeerKey): { frame: Uint8Array; sealed(): void } | undefined {
  const due = bellDue(key)
  if (!due) return undefined
  const c = state.contacts[key]!
  // The write-ahead of the frame that carries it makes it durable.
  if (due.on) c.bellIn ??= hex(crypto.getRandomValues(new Uint8Array(32)))
  return {
    frame: gConcat(Uint8Array.of(BELL, BELL_VER), due.on ? unhex(c.bellIn!) : ZERO32),
    sealed: () => void (c.bellTx = due),
  }
}

/** When a download is tried again by itself. In memory only: after a start each one is tried at once. */
import { MINUTE_MS, now, span } from '../../base/time.ts'
import { fileRelays } from '../relays.ts'

interface Rest {
  /** Attempts in a row that found too little, and that were cut off. */
  short: number
  cut: number
  at: number
  /** The relays that answered have nothing of it. */
  missing: boolean
}
const rests = new Map<string, Rest>()

export const mayTry = (id: string): boolean => (rests.get(id)?.at ?? 0) <= now()
export const tryNow = (id: string): void => void rests.delete(id)
export const isMissing = (id: string): boolean => !!rests.get(id)?.missing

/**
 * Relays that answered and lack pieces are left alone for long. Where the connection broke off nothing was refused: it goes on
 * as soon as a relay is there, or in moments if only some of them fell away.
 */
export function tryLater(id: string, why: 'short' | 'cut', missing = false): void {
  let { short, cut } = rests.get(id) ?? { short: 0, cut: 0 }
  let wait = 0
  if (!fileRelays().length) cut = 0
  else if (why === 'cut') wait = Math.min(5 * MINUTE_MS, 3000 * 2 ** cut++)
  else wait = Math.min(60 * MINUTE_MS, 5 * MINUTE_MS * 2 ** short++)
  rests.set(id, { short, cut, at: now() + span(wait), missing })
}

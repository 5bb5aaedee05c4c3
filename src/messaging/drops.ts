/** Envelopes that are lost for good: a fetch deletes them on the relay, so each one is counted and shown. */
import { messageOf } from '../base/errors.ts'
import { bundleHeal } from '../net/index.ts'
import { surroundings } from './ports.ts'

type DropCause = 'initSeal' | 'initAccept' | 'session' | 'other'

export const drops = { count: 0, why: { initSeal: 0, initAccept: 0, session: 0, other: 0 } }

export function noteDrop(error: unknown, why: DropCause = 'other'): void {
  drops.count++
  drops.why[why]++
  console.warn('Zelna: конверт не обработан и потерян', messageOf(error))
  surroundings.showDropped(drops.count)
  // A relay may be serving prekeys that this account cannot open.
  if (why === 'initSeal' || why === 'initAccept') bundleHeal()
}

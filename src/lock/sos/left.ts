/**
 * The call for help outlives its page: a browser that is closed, an empty battery, a line that comes back later. It lies on the disk
 * from before the account goes until a relay has taken it; the next start takes it off, and goes on for as long as its page lives.
 */
import { idbDelete, idbGet, idbRun } from '../../base/indexed.ts'
import { MINUTE_MS, sleep, withTimeout } from '../../base/time.ts'
import { panicDeposit } from './deposit.ts'
import { sosPlan } from './plan.ts'
import type { Sos } from './record.ts'

const PLACE = 'zelna-help'
const CALL = 'call'
/** A disk that gives no answer holds up neither the wipe nor what follows it. */
const DISK_MS = 500
const READ_MS = 4000
/** Nobody waits in front of a screen any more. */
const CALM = 6
const AGAIN_MS = [0, 15_000, MINUTE_MS, 5 * MINUTE_MS]

const bounded = (work: Promise<unknown>): Promise<unknown> => withTimeout(work, DISK_MS).catch(() => {})

/** Without a word about the contact, or what the alert says. */
export const keepCall = ({ alert, specs, ygg, tr, lent }: Sos): Promise<unknown> => bounded(idbRun(PLACE, CALL, 'readwrite', (place) => {
  place.put({ alert, specs, ygg, tr, lent }, CALL)
}, { strict: true }))
export const dropCall = (): Promise<unknown> => bounded(idbDelete(PLACE))

/** Only at a start that finishes a wipe, and before it does. */
export async function leftCall(): Promise<Sos | undefined> {
  const found = await withTimeout(idbGet<Sos>(PLACE, CALL, CALL), READ_MS).catch(() => undefined)
  return found?.ok ? found.value : undefined
}

export async function callOn(left: Sos): Promise<void> {
  for (let tries = 0; ; tries++) {
    await sleep(AGAIN_MS[Math.min(tries, AGAIN_MS.length - 1)]!)
    if (left.alert && await panicDeposit(sosPlan(left), left.alert, CALM)) return
  }
}

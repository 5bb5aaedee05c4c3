/** The emergency password was typed: everything goes, the alert leaves, and what comes up again was never used. */
import { wipeReload } from '../../vault/index.ts'
import { ports } from '../ports.ts'
import { wipeLocalData } from '../wipe.ts'
import { panicDeposit } from './deposit.ts'
import { dropCall, keepCall } from './left.ts'
import { sosPlan } from './plan.ts'
import { alertsOf, loadSos } from './record.ts'

export async function triggerPanic(): Promise<void> {
  // Read before anything is gone.
  const { keep, call } = prepared()
  await keep()
  // Right behind the wipe, which begins in this very turn: what a kill cuts short, the next start finishes, the call too.
  const called = Promise.resolve().then(call)
  wipeLocalData(false, called)
  // A full disk may have had no place for it before the account went.
  await (await called ? dropCall() : keep())
  await ports.engine.scrub().catch(() => {})
  await wipeReload()
}

/** Sends nothing where nothing can be sent: the wipe must follow whatever is wrong with the record. Neither raises. */
function prepared(): { keep(): Promise<unknown>; call(): Promise<boolean> } {
  try {
    const record = loadSos({ soft: true })
    const plan = sosPlan(record)
    if (record?.alert) return { keep: () => keepCall(record), call: () => panicDeposit(plan, alertsOf(record)).catch(() => false) }
  } catch {
    // As without one.
  }
  return { keep: async () => {}, call: async () => false }
}

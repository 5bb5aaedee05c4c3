/** The emergency password was typed: everything goes, the alert leaves, and what comes up again was never used. */
import { wipeReload } from '../../vault/index.ts'
import { ports } from '../ports.ts'
import { wipeLocalData } from '../wipe.ts'
import { panicDeposit } from './deposit.ts'
import { dropCall, keepCall } from './left.ts'
import { sosPlan } from './plan.ts'
import { loadSos } from './record.ts'

/** On a phone, where the call for help begins first: the record and its keys wait no longer for it. */
const ERASED_MS = 3000

export async function triggerPanic(): Promise<void> {
  // Read before anything is gone.
  const { keep, call } = prepared()
  const kept = keep()
  let called: Promise<boolean>
  if (ports.wipeEngine) {
    called = call()
    await Promise.race([called, new Promise((resolve) => { setTimeout(resolve, ERASED_MS) })])
  } else {
    await kept
    // Right behind the wipe, which begins in this very turn.
    called = Promise.resolve().then(call)
  }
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
    if (record?.alert) return { keep: () => keepCall(record), call: () => panicDeposit(plan, record.alert!).catch(() => false) }
  } catch {
    // As without one.
  }
  return { keep: async () => {}, call: async () => false }
}

/** The emergency password was typed: everything goes, the alert leaves, and what comes up again was never used. */
import { wipeReload } from '../../vault/index.ts'
import { ports } from '../ports.ts'
import { wipeLocalData } from '../wipe.ts'
import { panicDeposit } from './deposit.ts'
import { sosPlan } from './plan.ts'
import { loadSos } from './record.ts'

/** On a phone, where the call for help begins first: the record and its keys wait no longer for it. */
const ERASED_MS = 3000

export async function triggerPanic(): Promise<void> {
  const { engine } = ports
  // Read before anything is gone; from here on both live in memory only.
  const alert = prepared()
  if (ports.wipeEngine) {
    // What is worth most to whoever holds the phone goes soon; what would cut the call goes after it.
    const called = alert()
    await Promise.race([called, new Promise((resolve) => { setTimeout(resolve, ERASED_MS) })])
    wipeLocalData(false, called)
    await called
  } else {
    wipeLocalData(false)
    await alert()
  }
  await engine.scrub().catch(() => {})
  await wipeReload()
}

/** Sends nothing where nothing can be sent: the wipe must follow whatever is wrong with the record. Never raises. */
function prepared(): () => Promise<unknown> {
  try {
    const record = loadSos({ soft: true })
    const plan = sosPlan(record)
    return async () => record?.alert && panicDeposit(plan, record.alert).catch(() => false)
  } catch {
    return async () => false
  }
}

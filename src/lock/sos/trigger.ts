/** The emergency password was typed: everything goes, the alert leaves, and what comes up again was never used. */
import { wipeReload } from '../../vault/index.ts'
import { ports } from '../ports.ts'
import { wipeLocalData } from '../wipe.ts'
import { panicDeposit } from './deposit.ts'
import { sosPlan } from './plan.ts'
import { loadSos } from './record.ts'

export async function triggerPanic(): Promise<void> {
  const { engine } = ports
  // Read before anything is gone; from here on both live in memory only.
  const alert = prepared()
  if (engine.endsWithWipe) await alert()
  wipeLocalData(false)
  if (!engine.endsWithWipe) await alert()
  await engine.scrub().catch(() => {})
  await wipeReload()
}

/** Sends nothing where nothing can be sent: the wipe must follow whatever is wrong with the record. */
function prepared(): () => Promise<unknown> {
  try {
    const record = loadSos({ soft: true })
    const plan = sosPlan(record)
    return async () => record?.alert && panicDeposit(plan, record.alert)
  } catch {
    return async () => false
  }
}

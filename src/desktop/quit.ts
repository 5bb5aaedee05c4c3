import { comeToRest, settingsKept } from '../lock/index.ts'
import { run } from '../state/run.ts'
import { vaultSettle } from '../vault/index.ts'
import { tell } from './commands.ts'

/** The shell ends by itself three seconds after it was asked to. */
const ENVELOPE_MS = 300
const SETTLE_MS = 2500

/** Ends the application once everything lies on the disk, or cannot get there. */
export async function vaultQuit(): Promise<void> {
  await comeToRest({ waitMs: ENVELOPE_MS })
  run.locking = true
  await Promise.all([vaultSettle(SETTLE_MS), settingsKept()])
  tell('zelna_quit')
}

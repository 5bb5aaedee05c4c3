import { run } from '../state/run.ts'
import { saveFlush, vaultSettle } from '../vault/index.ts'
import { tell } from './commands.ts'

const SETTLE_MS = 2500

/** Ends the application once everything lies on the disk, or cannot get there. */
export async function vaultQuit(): Promise<void> {
  run._fetchFrozen = true
  saveFlush()
  run.locking = true
  await vaultSettle(SETTLE_MS)
  tell('zelna_quit')
}

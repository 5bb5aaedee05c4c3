/** What may start now. Each gate stands here once, so that no road forgets one of its conditions. */
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { amSecondary, yieldWriterLock } from '../vault/index.ts'

/** A ratchet may advance: this device still owns the account, is the one that writes, and its writes land. */
export const maySeal = (): boolean => !state.migrated && !run.saveWedged && !amSecondary()

/** Someone else takes over (another tab, an installer, an imported account): what waits is theirs to send. */
export const handingOver = (): boolean => run._yieldPending || run.nupInstalling || run._adopting

/** A fetch deletes on the relay what it returns: nothing is fetched that could not be saved here. */
export const mayFetch = (): boolean =>
  !amSecondary() && !run._yieldPending && !state.migrated && !run._adopting && !run.saveWedged && !run._fetchFrozen

/** At the end of all work that must save how it ended. */
export function yieldIfAsked(): void {
  if (run._yieldPending) yieldWriterLock()
}

/** Counts the work as a send in flight, so that the writer role stays here until its advances are saved. */
export async function inFlight<T>(work: () => Promise<T>): Promise<T> {
  run._sendsInFlight++
  try {
    return await work()
  } finally {
    run._sendsInFlight--
    yieldIfAsked()
  }
}

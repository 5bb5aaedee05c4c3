/** What may start now, as the roads of messaging ask for it. */
import { run } from '../state/run.ts'
import { may, yieldWriterLock } from '../vault/index.ts'

export const maySeal = (): boolean => may('seal')

/** Someone else takes over (another tab, an installer, an imported account): what waits is theirs to send. */
export const handingOver = (): boolean => !may('begin')

export const mayFetch = (): boolean => may('fetch')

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

/** The engine collects its log and traces only while the page says so, and outlives the page that said it. */
import { netDebug } from '../../net/index.ts'
import { bounded } from './calls.ts'

const TELL_MS = 700
/** What it confirmed last. */
let confirmed: boolean | undefined

/** `agreed`: once it collects what the page wants to show. */
export function resyncDebug(agreed?: () => void): void {
  const on = netDebug()
  if (confirmed === on) return
  void tellDebug().then(() => on && confirmed && netDebug() && agreed?.())
}

export async function tellDebug(): Promise<void> {
  const answer = await bounded<unknown>('zelna_net_debug', { on: netDebug() }, TELL_MS)
  confirmed = typeof answer === 'boolean' ? answer : undefined
}

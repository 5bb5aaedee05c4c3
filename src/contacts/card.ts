/** The own address as it is given away: with the public delivery queue, without which nobody could write first. */
import { queue_card } from '../core/index.ts'
import { recordReplaced } from '../state/news.ts'
import { state } from '../state/state.ts'

/** After every change of the account in memory. Without the core's help it is the bare address, which still names the person. */
export function refreshMyCard(): void {
  try {
    state.myCard = queue_card(state.account!, 0n, true)
  } catch {
    state.myCard = state.myAddr
  }
}

recordReplaced.on(({ identityChanged }) => identityChanged && refreshMyCard())

/** What is shown, copied, shared and drawn as a code. */
export const myCardText = (): string => state.myCard || state.myAddr

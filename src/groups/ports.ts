/** What groups need of the screens. `src/app` plugs them in. */
import { signal } from '../base/signal.ts'
import type { Message } from '../state/types.ts'

export interface GroupScreens {
  /** Stored bytes and decoded copies of a message that is gone. */
  forget(message: Message): void
}

/** Members or their rights changed under an open sheet. */
export const groupsMoved = signal()

export const screens: GroupScreens = { forget() {} }
export function plugGroups(real: Partial<GroupScreens>): void {
  Object.assign(screens, real)
}

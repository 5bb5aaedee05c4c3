/** What groups need of the screens. `src/app` plugs them in. */
import { signal } from '../base/signal.ts'
import type { Message } from '../state/types.ts'

/** Members or their rights changed under an open sheet. */
export const groupsMoved = signal()

export const screens = {
  /** Stored bytes and decoded copies of a message that is gone. */
  forget(_message: Message): void {},
}
export function plugGroups(real: typeof screens): void {
  Object.assign(screens, real)
}

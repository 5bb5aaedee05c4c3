/** What the person sees and hears of groups. `src/app` plugs the screens in; without them a client is merely silent. */
import { signal } from '../base/signal.ts'
import type { GroupRecord, Message } from '../state/types.ts'

export interface GroupScreens {
  /** This group is the pane that the person looks at. */
  onScreen(group: GroupRecord): boolean
  /** Something was said where nobody looks. */
  said(group: GroupRecord, message: Message): void
  /** Somebody wants to have this account in a group. */
  invited(group: GroupRecord): void
  /** Stored bytes and decoded copies of a message that is gone. */
  forget(message: Message): void
}

/** Members or their rights changed under an open sheet. */
export const groupsMoved = signal()

export const screens: GroupScreens = { onScreen: () => false, said() {}, invited() {}, forget() {} }
export function plugGroups(real: Partial<GroupScreens>): void {
  Object.assign(screens, real)
}

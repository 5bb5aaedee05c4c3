import { state } from '../../state/state.ts'
import type { Contact, PeerKey } from '../../state/types.ts'

/** Key and record of the chat on the screen, or neither. */
export function openChat(): [key: PeerKey, c: Contact] | [key: undefined, c: undefined] {
  const c = state.selected === null ? undefined : state.contacts[state.selected]
  return c ? [state.selected!, c] : [undefined, undefined]
}

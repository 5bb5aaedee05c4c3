/** People as a script names them: by their key, or by what they are called here. */
import { state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { nameOf } from './names.ts'

/** The first of that name; never the chat with oneself. */
export const keyNamed = (name: string): PeerKey | null =>
  Object.entries(state.contacts).find(([, c]) => !c.saved && nameOf(c) === name)?.[0] ?? null

export const keyOrNamed = (wanted: string): PeerKey | null => (Object.hasOwn(state.contacts, wanted) ? wanted : keyNamed(wanted))

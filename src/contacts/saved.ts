/** The chat with oneself: an entry among the contacts without key, address or session. Nothing in it leaves the device. */
import { SAVED_KEY, state } from '../state/state.ts'
import type { Contact } from '../state/types.ts'
import { save } from '../vault/index.ts'

/** Made on first use. */
export function ensureSaved(): Contact {
  const known = state.contacts[SAVED_KEY]
  if (known) return known
  const made: Contact = { saved: true, name: 'Избранное', messages: [], lastSeen: 0, unread: 0 }
  state.contacts[SAVED_KEY] = made
  save('saved')
  return made
}

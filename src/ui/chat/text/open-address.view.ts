/** The press of an address in a message: into the chat of somebody known, else to the sheet where one may add them. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { readCard, selectContact } from '../../../contacts/index.ts'
import { openKnownChannel } from '../../../channels/index.ts'
import { openProfile, openUnifiedAdd } from '../../../contacts/index.view.ts'
import { state } from '../../../state/state.ts'

export function openZelnaLink(kind: string, address: string): void {
  try {
    // Nobody follows a channel by a slip of the finger: the sheet says its name first.
    if (kind === 'c') return openKnownChannel(address) ? undefined : openUnifiedAdd(address)
    const card = readCard(address)
    if (!card) return toast(t('link.bad'))
    if (card.key === state.myKey) openProfile()
    else if (state.contacts[card.key]) selectContact(card.key)
    else openUnifiedAdd(address)
  } catch {
    toast(t('link.bad'))
  }
}

/**
 * The one list of what is wired to the page: once, when the vault is open, the own identity known and the writer role
 * decided. Each control has one owner, who attaches its handlers in the `wire…` function of their door.
 */
import { refreshMyCard } from '../contacts/index.ts'
import { wireContacts } from '../contacts/index.view.ts'
import { plugPainters } from '../kit/index.view.ts'
import { renderChat, wireChat } from '../ui/index.view.ts'

export function wireScreens(): void {
  plugPainters({ renderContacts() {}, renderNav() {}, renderChat })
  refreshMyCard()
  wireContacts()
  wireChat()
}

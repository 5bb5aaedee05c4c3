/** The screens of people. `src/app` wires them once. */
import { wireAdd } from './add.view.ts'
import { wireContactSheet } from './contact.view.ts'
import { wireDeleteChoice } from './delete.view.ts'
import { wireProfile } from './profile.view.ts'

export { addFromUnknown, openAddContact, openUnifiedAdd, showAddErr } from './add.view.ts'
export { copyContactAddr, openContact } from './contact.view.ts'
export { openDeleteChoice } from './delete.view.ts'
export { copyMyAddr, openProfile } from './profile.view.ts'

export function wireContacts(): void {
  wireAdd()
  wireContactSheet()
  wireDeleteChoice()
  wireProfile()
}

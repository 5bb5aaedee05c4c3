/** The screens of people. `src/app` wires them once. */
import { wireAdd } from './add.view.ts'
import { wireProfile } from './profile.view.ts'

export { openAddContact, openUnifiedAdd, showAddErr } from './add.view.ts'
export { openProfile } from './profile.view.ts'

export function wireContacts(): void {
  wireAdd()
  wireProfile()
}

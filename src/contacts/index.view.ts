/** The screens of people. `src/app` wires them once. */
import { lateRoom } from '../base/late.ts'
import { el } from '../kit/index.view.ts'
import { wireAdd } from './add.view.ts'
import { avInitUi } from './avatars/own.view.ts'
import { wireCardQr } from './card-qr.view.ts'
import { wireContactSheet } from './contact.view.ts'
import { wireDeleteChoice } from './delete.view.ts'
import { wireInvites } from './invites.view.ts'
import { wireProfile } from './profile.view.ts'
import type { CodeAsker } from './scan.view.ts'

// Adding somebody
export { addFromUnknown, openAddContact, openUnifiedAdd } from './add.view.ts'
export { captureWebAdd, maybeOpenWebAdd, openLaunchAddress, webAddLanding } from './visitor.view.ts'

// Being found
export { openProfile } from './profile.view.ts'
export { showCardQR } from './card-qr.view.ts'

// Somebody known
export { openContact } from './contact.view.ts'
export { openDeleteChoice, tellUnasked } from './delete.view.ts'

// Pictures of people: a face has its letters or its icon first, and then the picture over them
export { paintPersonAvatar, paintPicture, pictureOver } from './avatars/face.view.ts'
export { avSyncProfile } from './avatars/own.view.ts'

const scanner = lateRoom(() => import('./scan.view.ts'))
/** A code for somebody else's field, by the camera or from a picture. */
export const scanCode = (asker: CodeAsker): Promise<void> => scanner.enter(({ openScan }) => openScan(asker)).then(() => {})

const links = lateRoom(() => import('./links.view.ts'))

export function wireContacts(): void {
  wireAdd()
  el('btnScanQR')!.addEventListener('click', () => void scanner.enter(({ openScan }) => openScan()))
  wireProfile()
  wireCardQr()
  el('webLinkBtn')!.addEventListener('click', () => void links.enter(({ shareAny }) => shareAny()))
  el('myLinksBtn')!.addEventListener('click', () => void links.enter(({ openLinks }) => openLinks()))
  wireInvites()
  wireContactSheet()
  wireDeleteChoice()
  avInitUi()
}

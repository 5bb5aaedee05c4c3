/** People: finding, adding, showing, blocking, inviting and deleting them. Their screens are in index.view.ts. */
export { plugFollow, plugNameScreens, type NameScreens } from './ports.ts'

// Chats
export { selectContact } from './select.ts'
export { ensureSaved } from './saved.ts'

// The own address, and the addresses of others
export { myCardText, refreshMyCard } from './card.ts'
export { addContact, readCard, type Card } from './add.ts'

// Strangers who ask by a username
export { mustWait, takeRequest, type StrangersRequest } from './requests.ts'

// Marks on a chat, and the ways to part
export { blockContact, personBlocked, toggleMute, togglePin, toggleUnreadMark, unblockContact } from './flags.ts'
export { clearChat, clearChatHistory, deletedByPeer, deleteContact } from './remove.ts'

// Invitations
export { inviteOf, siteOrigin } from './weblinks.ts'
export { qrevokeRetry } from './invites.ts'

// Pictures of people
export { avOnFrame, joinAvatars } from './avatars/joints.ts'
export { acceptStranger } from './avatars/rules.ts'
export { avBootCheck } from './avatars/here.ts'
export { revokeAvatars } from './avatars/addresses.ts'
export { myPicture, personPicture } from './avatars/faces.ts'
export { joinContacts } from './joints.ts'

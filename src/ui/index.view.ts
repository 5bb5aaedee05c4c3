/** The main screens. `src/app` wires each once and plugs the painters into the kit. */

// The conversation
export { flushPendingNotif } from './cards/cards.view.ts'
export { chatSeen, renderChat, wireChat } from './chat/pane.view.ts'
export { closeTtlDial } from './chat/composer/dial.view.ts'
export { openZelnaLink } from './chat/text/open-address.view.ts'
export { plugChat } from './chat/plugs.view.ts'
export { plugShellBrowser } from './chat/text/web-card.view.ts'

// Kinds of conversations and messages
export { notes } from './chat/kinds/notes.view.ts'
export { channels } from './chat/kinds/channel.view.ts'
export { groups } from './chat/kinds/group.view.ts'
export { people } from './chat/kinds/person.view.ts'
export { forwardedBody } from './chat/bodies/forwarded.view.ts'
export { alertBody, callBody, noteBody } from './chat/bodies/lines.view.ts'
export { postBody } from './chat/bodies/post.view.ts'
export { textBody } from './chat/bodies/text.view.ts'
export { fileBody, pictureBody, roundBody, videoBody, voiceBody } from './chat/files/bodies.view.ts'
export { plugPhotoEditor } from './chat/files/intake.ts'

// The list of chats, the navigation, the connection
export { wireAbout } from './about/about.view.ts'
export { wireFrame } from './controls/frame.view.ts'
export { _safeFit, safeInsets } from './frame/viewport.view.ts'
export { showTab } from './controls/tabs.view.ts'
export { refreshPresenceRows, renderContacts } from './list/list.view.ts'
export { renderNav } from './nav/bars.view.ts'
export { sayTrouble, statusPort } from './own/connection.view.ts'
export { setAppSites } from './list/sites.ts'
export { plugList } from './own/plugs.view.ts'
export { closePresenceMenu } from './own/presence.view.ts'
export { openSettingsAt, relabelSettings, settingsBack } from './settings/late.view.ts'

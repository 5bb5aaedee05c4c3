/** The main screens. `src/app` wires each once and plugs the painters into the kit. */

// The conversation
export { chatSeen, renderChat, wireChat } from './chat/pane.view.ts'

// The list of chats, the navigation, the connection
export { renderContacts, wireList } from './list/list.view.ts'
export { renderNav } from './nav/bars.view.ts'
export { statusPort } from './own/connection.view.ts'

/** The main screens. `src/app` wires each once and plugs the painters into the kit. */

// The conversation
export { chatSeen, renderChat, wireChat } from './chat/pane.view.ts'

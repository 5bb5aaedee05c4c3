/** What conversations do without a screen. */
export { joinConversations } from './joints.ts'

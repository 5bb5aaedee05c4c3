import { t } from '../base/text.ts'

/** What opening and closing a chat needs of the screens below. `src/app` plugs it in. */
export interface ChatScreen {
  /** What stands in the composer: it becomes the draft of the chat that is left. */
  typed(): string
  /** Another chat opens: what was armed or searched for in the old one ends with it. */
  leave(): void
  /** `state.selected` is open now: its newest messages, with this draft in the composer. */
  show(draft: string): void
  /** No chat is open any more. */
  clear(): void
  /** Asks which chat is to get this address. */
  share(card: string, label: string): void
}

/** Channels stand below: how one is followed by its address. Null, or why not. */
let follow = (_address: string): string | null => t('addr.notContact')
export function plugFollow(real: typeof follow): void {
  follow = real
}
export const followChannel = (address: string): string | null => follow(address)

let screen: ChatScreen = { typed: () => '', leave() {}, show() {}, clear() {}, share() {} }
export function plugChatScreen(real: ChatScreen): void {
  screen = real
}
export const chatScreen = (): ChatScreen => screen

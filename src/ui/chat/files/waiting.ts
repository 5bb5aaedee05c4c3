/**
 * Where words and files are one message, what was attached waits over the composer and leaves with the words. It goes with the
 * pane: whoever opens another chat picks it again.
 */
import { toast } from '../../../base/screens.ts'
import { signal } from '../../../base/signal.ts'
import { t } from '../../../base/text.ts'
import { shownConversation, type Conversation, type PreparedFile } from '../../../chats/index.ts'
import type { ConversationKey } from '../../../state/types.ts'

export let chPending: readonly PreparedFile[] = []
export const pendingChanged = signal()

function keep(files: readonly PreparedFile[]): void {
  chPending = files
  pendingChanged.emit()
}

export function putBeside(file: PreparedFile, { key, fileMax = Infinity }: Conversation): void {
  if (file.bytes.size > fileMax) return toast(t('feed.mediaTooBig', { name: file.name }))
  // It may have taken a while to make it ready.
  if (shownConversation()?.key === key) keep([...chPending, file])
}
export const takeAway = (files: readonly PreparedFile[]): void => keep(chPending.filter((file) => !files.includes(file)))
/** They were refused, and stand first again. */
export function giveBack(files: readonly PreparedFile[], key: ConversationKey): void {
  if (files.length && shownConversation()?.key === key) keep([...files, ...chPending])
}
export const forgetPending = (): void => keep([])

/**
 * Where words and files are one message, what was attached waits over the composer and leaves with the words. Whoever opens
 * another chat picks it again.
 */
import { toast } from '../../../base/screens.ts'
import { signal } from '../../../base/signal.ts'
import { t } from '../../../base/text.ts'
import { shownConversation, type Conversation, type PreparedFile } from '../../../chats/index.ts'
import type { ConversationKey } from '../../../state/types.ts'

export let chPending: readonly PreparedFile[] = []
export const pendingChanged = signal()
let home: ConversationKey | undefined

function keep(files: readonly PreparedFile[]): void {
  chPending = files
  pendingChanged.emit()
}

export function putBeside(file: PreparedFile, { key, fileMax = Infinity }: Conversation): void {
  if (file.bytes.size > fileMax) return toast(t('feed.mediaTooBig', { name: file.name }))
  // It may have taken a while to make it ready.
  if (shownConversation()?.key === key) add([...chPending, file], key)
}
function add(files: readonly PreparedFile[], key: ConversationKey): void {
  home = key
  keep(files)
}
export const takeAway = (files: readonly PreparedFile[]): void => keep(chPending.filter((file) => !files.includes(file)))
/** They were refused, and stand first again. */
export function giveBack(files: readonly PreparedFile[], key: ConversationKey): void {
  if (files.length && shownConversation()?.key === key) add([...files, ...chPending], key)
}
/** `key` is shown now, perhaps again. */
export function forgetPending(key?: ConversationKey | null): void {
  if (key !== home) keep([])
}

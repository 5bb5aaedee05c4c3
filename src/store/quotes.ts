/** What is gone is quoted nowhere: of a short text the quote would keep every word. */
import { signal } from '../base/signal.ts'
import { state } from '../state/state.ts'
import type { Message } from '../state/types.ts'

/** Its time was up, or somebody deleted it. */
export const messageGone = signal<Message>()

/** `chat`: the lists in which it may have been answered. */
export function unquote(gone: Message, ...chat: readonly (readonly Message[] | null | undefined)[]): void {
  const isGone = (id?: string): boolean => !!id && (id === gone.id || id === gone.mid)
  for (const m of chat.flatMap((list) => list ?? [])) if (isGone(m.reply?.id)) delete m.reply
  for (const item of state.outbox) if (isGone(item.rep?.id)) item.rep = null
  messageGone.emit(gone)
}

import { signal } from '../base/signal.ts'
import type { ConversationKey } from '../state/types.ts'

/** What was said, or filmed, is on its way. */
export const voiceSent = signal<ConversationKey>()

import type { PreparedFile } from '../chats/index.ts'
import type { ConversationKey } from '../state/types.ts'

/** Captured when the photos were picked: they go there, whatever is open by then. */
export interface Batch {
  to: ConversationKey
  /** What stands in the composer; it becomes the caption, unless it is too long for one. */
  draft: string
  /** The photos and their words may be looked at for so many seconds; 0: no such limit. */
  seconds: number
  /** Files that wait in the composer: where all is one message, they leave with the photos. */
  along(): readonly PreparedFile[]
  /** The photos are on their way, and with them this much of what stood in the composer. */
  sent(draft: string, along: readonly PreparedFile[]): void
}

/** Opens on these photos, or takes them into the batch that is open already. */
export type PhotoEditor = (photos: readonly File[], batch: Batch) => Promise<void>

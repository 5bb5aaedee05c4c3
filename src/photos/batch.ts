import type { ConversationKey } from '../state/types.ts'

/** Captured when the photos were picked: they go there, whatever is open by then. */
export interface Batch {
  to: ConversationKey
  /** What stands in the composer; it becomes the caption, unless it is too long for one. */
  draft: string
  /** The photos are on their way, and with them what `taken` had of the draft: what is left out stays in the composer. */
  sent(taken: string): void
}

/** Opens on these photos, or takes them into the batch that is open already. */
export type PhotoEditor = (photos: readonly File[], batch: Batch) => Promise<void>

import type { ConversationKey } from '../state/types.ts'

/** Captured when the photos were picked: they go there, whatever is open by then. */
export interface Batch {
  to: ConversationKey
  /** What stood in the composer; it becomes the caption. */
  draft: string
  /** The photos are on their way, and the caption with them. */
  sent(): void
}

/** Opens on these photos, or takes them into the batch that is open already. */
export type PhotoEditor = (photos: readonly File[], batch: Batch) => Promise<void>

/**
 * For everybody who remembers something about the record: copies, counts, marks, the next time that something is due. Such
 * memory follows these two instead of being called by name. Its owner subscribes right beside it; forgetting is all that a
 * listener does, and whatever must be saved with it belongs into the call that made the change.
 */
import { signal } from '../base/signal.ts'
import type { PeerKey } from './types.ts'

export interface Replacement {
  /** Another account: the own address and card with it. */
  identityChanged: boolean
}
/** All of `state` was replaced by what is stored: at the start, after another tab wrote, or when an old copy was read again. */
export const recordReplaced = signal<Replacement>()

/**
 * The live record is an old copy, or one of an account that ran on elsewhere: what it counts may have been used since.
 * `isHearsay`: somebody says so, rightly or not.
 */
export const recordWentBack = signal<{ isHearsay: boolean }>()

/** A conversation left the record with all that was in it; also once more when an answer on its way brought something back. */
export const conversationGone = signal<PeerKey>()

/** A typed password, or a code of pictures, that could not be tried: nothing was compared, so it may be right, and is no miss. */
import type { KeyStoreError } from './key-store.ts'
import type { StagedError } from './worker.ts'

export type NotTried =
  /** A phone's key store gave no answer, but a code of its own. */
  | { kind: 'ks-error'; code: string }
  /** A key takes up to hundreds of megabytes, and what it opens takes more. */
  | { kind: 'no-memory' }

/** What a derivation, or the opening after it, failed of; undefined where the key is another one. */
export function notTried(error: unknown): NotTried | undefined {
  const { ks, bkStage } = error as KeyStoreError & StagedError
  if (ks) return { kind: 'ks-error', code: ks }
  return bkStage === 'kdf' || error instanceof RangeError ? { kind: 'no-memory' } : undefined
}

/** The keys of the words that say so. */
export const NOT_TRIED: Record<NotTried['kind'], string> = { 'ks-error': 'ks.busyShort', 'no-memory': 'unlock.noMemory' }
/** For a key that was to be made anew. `otherwise`: the key of the words for all other failures. */
export function noKeyWords(error: unknown, otherwise: string): string {
  const trouble = notTried(error)
  return trouble ? NOT_TRIED[trouble.kind] : otherwise
}

/** What waits to be written: marks, timers and the baseline of the last write. Knows nothing of how a write goes. */
import { run } from '../../state/run.ts'
import type { Piece } from '../../base/pieces.ts'

export const pending = {
  dirty: false,
  /** When the last write began. */
  lastAt: 0,
  /** Envelopes that are gone from their relay count as well. */
  get due(): boolean {
    return this.dirty || run._spoolDirty
  },
  coalesce: undefined as ReturnType<typeof setTimeout> | undefined,
  soft: undefined as ReturnType<typeof setTimeout> | undefined,
  softBy: 0,
  /** Who changed the state since the last write. */
  tags: new Set<string>(),
  /**
   * The last record written: an equal state is not written again. The key is compared by instance, because a swapped key
   * must always write.
   */
  baseline: null as { inner: readonly Piece[]; key: Uint8Array; salt: string | null; legacy: boolean } | null,
}

export function stopTimers(): void {
  clearTimeout(pending.coalesce)
  clearTimeout(pending.soft)
  pending.coalesce = pending.soft = undefined
}

/** All of it is in the record that is made now, or must never be written. */
export function nothingWaits(): void {
  pending.dirty = run._spoolDirty = false
}

/** Forgets what waits, writing nothing: memory equals storage, or must never reach it again. */
export function saveDrop(): void {
  stopTimers()
  nothingWaits()
  pending.tags.clear()
  pending.baseline = null
}

/** The next save writes even an equal state. */
export function forgetBaseline(): void {
  pending.baseline = null
}

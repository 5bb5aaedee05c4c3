/** Where the pieces of a medium stand in the row. */
import { feed_blob_ref_parse } from '../core/index.ts'

export interface BlobRange {
  start: number
  count: number
  size: number
  has(i: number): boolean
}

/** Undefined for a medium that its post carries itself, and for whatever names no place. */
export function blobRange(ref: string): BlobRange | undefined {
  if (!ref) return undefined
  try {
    const parsed = feed_blob_ref_parse(ref)
    const { start, count, size } = parsed
    parsed.free()
    return { start, count, size, has: (i) => i >= start && i < start + count }
  } catch {
    return undefined
  }
}

/** Where a large file lies that came the older way: believed in nothing before it was checked, and shown at once. */
import { HEX16, HEX32 } from '../../base/bytes.ts'
import { feed_blob_chunk_size, file_blob_ref_parse } from '../../core/index.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { metaIn } from '../receiving/described.ts'
import { fetchByItself, showFile, type FileFrame } from '../receiving/intake.ts'

/** As it stands in the frame, and in the message. */
export interface Locator {
  id: Hex
  pub: Hex
  key: Hex
  ref: string
}
export interface Place extends Locator {
  start: number
  count: number
  size: number
}

export function readLocator(loc: unknown, size: unknown): Place | null {
  const { id, pub, key, ref } = (loc ?? {}) as Record<keyof Locator, unknown>
  if (typeof ref !== 'string' || !HEX16.test(String(id)) || !HEX32.test(String(pub)) || !HEX32.test(String(key))) return null
  try {
    const place = file_blob_ref_parse(ref)
    const { start, count } = place
    const fits = place.size === size && count === Math.max(1, Math.ceil(place.size / feed_blob_chunk_size()))
    place.free()
    return fits ? { id: String(id), pub: String(pub), key: String(key), ref, start, count, size } : null
  } catch {
    return null
  }
}

export function takeLocator(peer: PeerKey, payload: Uint8Array, frame: FileFrame): void {
  const meta = metaIn(payload)
  const place = meta && readLocator(meta['loc'], meta['size'])
  if (!place) return
  const { id, pub, key, ref } = place
  fetchByItself(showFile(peer, meta, frame, { loc: { id, pub, key, ref } }))
}

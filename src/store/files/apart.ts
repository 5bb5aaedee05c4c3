/**
 * Small frames wait in the record to go again, should a session be lost, and every save writes the record. One that is large, as a
 * post with a picture, lies here instead, and the record holds its name.
 */
import { dec, enc, hex, unhex } from '../../base/bytes.ts'
import { state } from '../../state/state.ts'
import type { Hex } from '../../state/types.ts'
import { fileKeysState, loadFileBytes, storeFile } from './stored.ts'

/** A passed-on post of a version that there never was. */
const APART = '0800'
const SMALL = 2048

/** As the record keeps it. */
export async function setApart(body: Uint8Array): Promise<Hex> {
  const id = body.length > SMALL && (await storeFile(body))
  return id ? APART + hex(enc(id)) : hex(body)
}

const nameApart = (kept: Hex): string | undefined => (kept.startsWith(APART) ? dec(unhex(kept.slice(APART.length))) : undefined)

/** "later": the store gives no answer now. */
export async function wholeFrame(kept: Hex): Promise<Uint8Array | 'gone' | 'later'> {
  const id = nameApart(kept)
  if (!id) return unhex(kept)
  const bytes = await loadFileBytes(id)
  if (bytes) return bytes
  const there = state.fileKey && (await fileKeysState(id))
  return there ? (there === 'ok' && (await loadFileBytes(id))) || 'gone' : 'later'
}

/** What the record names. */
export function namesApart(): string[] {
  const kept = [
    ...state.outbox.map(({ p }) => p), ...Object.values(state.outFrames).flatMap((frames) => frames.map(({ cf }) => cf)),
    ...Object.values(state.contacts).flatMap(({ ctlU = [] }) => ctlU.map(({ p }) => p)),
  ]
  return kept.flatMap((one) => (one && nameApart(one)) ?? [])
}

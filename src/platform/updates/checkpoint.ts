/** Where the name registry stood when the release was signed: a client that was never online starts its trust from there. */
import { b64dec } from '../../base/base64.ts'
import { unhex } from '../../base/bytes.ts'
import { RELEASE_SIGN_PUB, verify_release_manifest } from '../../core/index.ts'
import { inShell } from '../shell.ts'
import { fetchSigned, relSeenSeq } from './release.ts'

export interface Checkpoint {
  ckpt: Uint8Array
  /** Of the block that it rests on. */
  header: Uint8Array
  /** Who signs in that week, a row each. */
  table: Uint8Array
}

const POINT = 84
const HEADER = 1024
const ROW = 85
const MAX_ROWS = 1024

/** Nothing unless all of it is sound. The shells bring theirs along. */
export async function nsReleaseCkpt(): Promise<Checkpoint | null> {
  if (inShell()) return null
  try {
    const signed = await fetchSigned()
    if (!signed) return null
    const { seq, ckpt } = verify_release_manifest(RELEASE_SIGN_PUB, signed.manifest, b64dec(signed.signature))
    // An earlier release, put back, must not move anybody's trust.
    if (!ckpt || seq < relSeenSeq()) return null
    const point = bytesOf(ckpt.point)
    const header = bytesOf(ckpt.header)
    const table = bytesOf(ckpt.table)
    const sound = point?.length === POINT && header?.length === HEADER && table && table.length % ROW === 0 && table.length <= MAX_ROWS * ROW
    return sound ? { ckpt: point, header, table } : null
  } catch {
    return null
  }
}

const bytesOf = (text: string): Uint8Array | undefined => (/^([0-9a-f]{2})*$/.test(text) ? unhex(text) : undefined)

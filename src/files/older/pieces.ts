/** A small file goes over the session itself: its head, then pieces that all look alike. */
import { enc, hex } from '../../base/bytes.ts'
import { nextCounter, sendFrame, withSendLock, wireOutCtl } from '../../messaging/index.ts'
import type { Message, PeerKey } from '../../state/types.ts'
import { markUploading } from '../../store/index.ts'
import { fileFrame, randFid } from '../frames.ts'
import { fileMoved } from '../records.ts'

export const META = 0
export const DATA = 1
/** The head alone; the file waits in a channel of its own. */
export const DECOUPLED = 2

export const FILE_CHUNK = 40_960
export const INLINE_MAX = 32 * 2 ** 20
export const MAX_FILE_CHUNKS = Math.ceil(INLINE_MAX / FILE_CHUNK) + 2

export interface Leaving {
  key: PeerKey
  m: Message
  /** The copy on this device. */
  bytes: Blob
  meta: Record<string, unknown>
  isThere(): boolean
}

/** With the contact's lock held. The head rings, and addresses the peer's copy from now on. */
export async function sendHead({ key, m, meta }: Leaving, kind: typeof META | typeof DECOUPLED, total: number, fid: Uint8Array): Promise<boolean> {
  const counter = nextCounter(key)
  const sent = await sendFrame(key, wireOutCtl(key, fileFrame(kind, fid, total, 0, enc(JSON.stringify(meta)))), { fm: m.id, bell: true })
  if (!sent) return false
  m.sctr = counter
  m.file!.fid = hex(fid)
  return true
}

export function progress(m: Message, done: number, total: number): void {
  markUploading(m, Math.round((100 * done) / total))
  fileMoved.emit(m)
}

/** One hold of the lock: by their counters in a row the peer knows what it still misses. */
export function sendPieces(file: Leaving): Promise<boolean> {
  const { key, m, bytes, isThere } = file
  const total = Math.max(1, Math.ceil(bytes.size / FILE_CHUNK))
  const fid = randFid()
  return withSendLock(key, async () => {
    if (!isThere() || !(await sendHead(file, META, total, fid))) return false
    for (let index = 0; index < total; index++) {
      const piece = new Uint8Array(FILE_CHUNK)
      piece.set(new Uint8Array(await bytes.slice(index * FILE_CHUNK, (index + 1) * FILE_CHUNK).arrayBuffer()))
      if (!isThere() || !(await sendFrame(key, wireOutCtl(key, fileFrame(DATA, fid, index, total, piece)), { fm: m.id }))) return false
      progress(m, index + 1, total)
    }
    return true
  })
}

/** Which of the older roads a file takes, and what becomes of its bubble. The copy on this device stands before anything leaves. */
import { now, sleep } from '../../base/time.ts'
import { CAP_DECOUPLE, established, sendPresence } from '../../messaging/index.ts'
import type { Wording } from '../../state/notes.ts'
import { state } from '../../state/state.ts'
import type { Message, PeerKey } from '../../state/types.ts'
import { addNote, blobFromStored, markLeft, markStopped } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { repaint } from '../records.ts'
import { startLifetime } from '../sending/link.ts'
import type { PreparedFile } from '../types.ts'
import { INLINE_MAX, sendPieces, type Leaving } from './pieces.ts'
import { sendStream } from './stream.ts'

const MAX_FILE = 200 * 2 ** 20
const DECOUPLE_MIN = 256 * 1024
const CAPS_WAIT_MS = 4000

const megabytes = (bytes: number): { mb: number } => ({ mb: Math.floor(bytes / 2 ** 20) })

/** A channel of its own is for what is large, stays, and goes to somebody who knows this road. */
async function takesStream(key: PeerKey, { size }: Blob, as: PreparedFile['as']): Promise<boolean> {
  const c = state.contacts[key]!
  if (size <= DECOUPLE_MIN || as?.kind === 'voice' || as?.kind === 'note' || c.disappearTtl) return false
  for (const since = now(); c.caps === undefined && state.contacts[key] === c && now() - since < CAPS_WAIT_MS;) await sleep(250)
  return !!((c.caps ?? 0) & CAP_DECOUPLE)
}

/** Why this file can't go to this contact. */
export async function refusalFor(key: PeerKey, { bytes, as }: PreparedFile): Promise<Wording | undefined> {
  if (bytes.size > MAX_FILE) return ['sys.fileTooBig', megabytes(MAX_FILE)]
  if (bytes.size <= INLINE_MAX || (await takesStream(key, bytes, as))) return undefined
  return [state.contacts[key]?.disappearTtl ? 'sys.fileTooBigDisappearing' : 'sys.fileTooBigInline', megabytes(INLINE_MAX)]
}

/** Until there is a session. A restart marks their bubbles as failed, and they can be sent again from here. */
const waiting = new Map<PeerKey, (() => Promise<void>)[]>()
export function sendWaiting(key: PeerKey): void {
  if (!established(key) || !state.contacts[key]?.dh) return
  const files = waiting.get(key) ?? []
  waiting.delete(key)
  for (const send of files) void send()
}

export function sendOlder(key: PeerKey, m: Message, meta: Record<string, unknown>, as: PreparedFile['as'], isThere: () => boolean): void {
  waiting.set(key, [...(waiting.get(key) ?? []), () => send(key, m, meta, as, isThere)])
  sendWaiting(key)
}

async function send(key: PeerKey, m: Message, meta: Record<string, unknown>, as: PreparedFile['as'], isThere: () => boolean): Promise<void> {
  const { id, chunks, mime } = m.file!
  let sent = false
  try {
    const bytes = await blobFromStored(id!, chunks, mime)
    const file: Leaving | null = bytes && { key, m, bytes, meta, isThere }
    sent = !!file && ((await takesStream(key, file.bytes, as)) ? await sendStream(file) : await sendPieces(file))
  } catch {
    // As with any other failure, the bubble offers to try again.
  }
  if (!isThere()) return
  if (sent) {
    markLeft(m)
    startLifetime(m, meta)
    void sendPresence(key)
  } else {
    markStopped(m)
    if (as?.kind !== 'voice') addNote(key, 'sys.fileSendFail')
  }
  save('xfer')
  repaint(m)
}

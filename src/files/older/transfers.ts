/** Files that arrive in pieces over a session: what is half there, how long it waits, and when it is given up. */
import { markDirty } from '../../base/screens.ts'
import { DAY_MS, now } from '../../base/time.ts'
import type { NoteKey } from '../../state/notes.ts'
import { state } from '../../state/state.ts'
import type { IncomingTransfer } from '../../state/types.ts'
import { addNote, idbDelFile } from '../../store/index.ts'
import { amSecondary, save, xferIndices } from '../../vault/index.ts'
import { flat } from '../receiving/described.ts'

const XFER_KEEP_MS = DAY_MS
/** While pieces still come, nothing is judged. */
const QUIET_MS = 15_000
const MOST_DEAD = 256

/** Given up in this run: a late piece must not begin a file that can never be whole. */
const deadXfer = new Set<string>()
export const isDead = (tkey: string): boolean => deadXfer.has(tkey)

export const xferKey = (tkey: string, index: number): string => `xfer:${tkey}:${index}`

/** Out of memory at once, so that no save lists it any more; then from the store. */
export async function dropXfer(tkey: string): Promise<void> {
  const held = xferIndices(state.incomingFiles[tkey])
  delete state.incomingFiles[tkey]
  for (const index of held) await idbDelFile(xferKey(tkey, index))
}

export async function giveUpXfer(tkey: string, why: NoteKey = 'sys.fileIncomplete'): Promise<void> {
  const t = state.incomingFiles[tkey]
  if (!t) return
  deadXfer.add(tkey)
  if (deadXfer.size > MOST_DEAD) deadXfer.delete(deadXfer.values().next().value!)
  await dropXfer(tkey)
  const c = state.contacts[t.sk]
  if (!c || c.blocked) return
  addNote(t.sk, why, { name: flat(String(t.meta?.['name'] ?? '')).slice(0, 80) || '…' })
  save('xfer')
  markDirty('chat', 'contacts')
}

/**
 * Its sender seals the head and all pieces in one go, so they have counters in a row: what the receive cursor has passed and is
 * not here will never come.
 */
function xferDead(t: IncomingTransfer): boolean {
  if (now() - t.ts < QUIET_MS) return false
  const cursor = state.recvCursor[t.sk] ?? 0
  if (t.meta && t.rctr && t.total && cursor > t.rctr - 1 + t.total) return true
  const { ho, hn } = t
  if (ho === undefined || hn === undefined || cursor <= hn) return false
  if (!t.meta && ho >= 0) return true
  for (let index = 0; index < ho; index++) if (!t.chunks[index] && !t._pend?.includes(index)) return true
  return false
}

export function sweepIncomingFiles(): void {
  if (amSecondary()) return
  for (const [tkey, t] of Object.entries(state.incomingFiles)) {
    if (now() - t.ts > XFER_KEEP_MS || xferDead(t)) void giveUpXfer(tkey)
  }
}

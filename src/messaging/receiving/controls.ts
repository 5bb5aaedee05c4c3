/** Small frames that change the chat of the contact that sent them, and nothing else. */
import { dec, hex } from '../../base/bytes.ts'
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { DAY_MS, mid as localId, now } from '../../base/time.ts'
import { isNote } from '../../state/notes.ts'
import { state } from '../../state/state.ts'
import type { Hex, PeerKey } from '../../state/types.ts'
import { addNote, archForgetMessage, capMessages } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { MSGDEL_BYTES, msgDelHash, readMsgDel } from '../payload/retract.ts'
import { neighbours } from '../ports.ts'
import { byCounter, findArchived } from '../session/archived.ts'
import { repaintChat } from '../session/bubbles.ts'
import { isNamed } from '../session/whereabouts.ts'
import { incoming } from './arrival.ts'
import { pskEntered } from './locked.ts'

const PANIC_CHARS = 2000
const DELETED_AHEAD_MAX = 32
/** Requests to delete that wait with one closed text. */
const CLOSED_DELETIONS = 8

/**
 * The peer takes one message back on both sides, or asks for one of mine. Counters start anew with each session, so one
 * counter may name several messages: the right one is where the hash matches too, live, paged in or archived. Of two that read
 * the same, the later one.
 */
export async function handleMsgDelete(peer: PeerKey, data: Uint8Array): Promise<void> {
  const c = state.contacts[peer]
  if (!c) return
  const { theirs, ctr, hash } = readMsgDel(data)
  const meant = isNamed(peer, theirs ? 'them' : 'me', ctr, hash)
  const loaded = c.messages.findLast(meant) ?? c._older?.findLast(meant)
  if (loaded) {
    await neighbours.deleteSingleMessage(peer, loaded)
    return repaint(peer)
  }
  // Which closed text is meant shows only once they open: texts of two sessions may have the same counter.
  const request = hex(data.subarray(0, MSGDEL_BYTES))
  for (const frame of (theirs && c.lockQ) || []) {
    if (frame.r === ctr && !frame.x?.includes(request)) frame.x = ((frame.x ?? '') + request).slice(-CLOSED_DELETIONS * request.length)
  }
  if (theirs && stillMissing(peer, ctr)) c.delQ = [...c.delQ ?? [], { r: ctr, h: hash }].slice(-DELETED_AHEAD_MAX)
  const archived = await findArchived(peer, byCounter(theirs ? 'them' : 'me', ctr), meant)
  if (!archived || state.contacts[peer] !== c) return
  neighbours.freeFileBytes(archived)
  await archForgetMessage(peer, archived.id, archived.archSeq)
  repaint(peer)
}

/** A relay out of reach may hold it: the peer's first contact is 0, the frame of ratchet counter n is n + 1. */
const stillMissing = (peer: PeerKey, ctr: number): boolean =>
  ctr > (state.recvCursor[peer] ?? 0) && !state.recvDone[peer]?.includes(ctr - 1)

/** The peer deleted this text, or cleared the whole chat, before it came. */
export function deletedAhead(peer: PeerKey, ctr: number, text: string): boolean {
  const c = state.contacts[peer]
  if (ctr && ctr < (c?.clrR ?? 0)) return true
  const known = c?.delQ?.find(({ r, h }) => r === ctr && h === msgDelHash({ text }))
  if (!known) return false
  c!.delQ = c!.delQ!.filter((other) => other !== known)
  return true
}

function repaint(peer: PeerKey): void {
  repaintChat(peer)
  markDirty('contacts')
}

/** The peer set a shared secret, or removed it. The own one stays: a signal is no proof that removing it was agreed. */
export function handlePskSignal(peer: PeerKey, set: number): void {
  const c = state.contacts[peer]
  if (!c) return
  c.peerPsk = set === 1
  if (!c.peerPsk) addNote(peer, c.psk ? 'sys.pskPeerResetKept' : 'sys.pskPeerReset')
  else if (!c.psk) addNote(peer, 'sys.pskPeerOn')
  if (c.peerPsk) pskEntered(peer)
  save('psk')
  repaint(peer)
}

/** Copies of a call come together. The same words much later are another call: an account may outlive the first one. */
const ONE_CALL_MS = DAY_MS

/** A distress alert, with the sender's own words. It comes several times, sealed for newer and older keys, under one `mid`. */
export function addPanicAlert(peer: PeerKey, words: Uint8Array, mid?: Hex): void {
  const c = state.contacts[peer]
  if (!c) return
  // The alert brings a session of its own. That anything was restored is not what has to be said above it.
  if (isNote(c.messages.at(-1), 'sys.secureRestored')) c.messages.pop()
  if (mid && c.messages.some((m) => m.panic && m.mid === mid && Math.abs(now() - m.ts) < ONE_CALL_MS)) return
  c.messages.push({
    who: 'them', panic: true, ...(mid && { mid }), panicMsg: dec(words).slice(0, PANIC_CHARS), text: t('panic.compromise'), ts: now(), id: localId(),
  })
  capMessages(c, peer)
  c.lastSeen = now()
  incoming(peer)
}

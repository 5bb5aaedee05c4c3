/**
 * The pre-shared-key layer on the receiving side: two short tags tell both people whether they hold the same key, and
 * frames under a key this device lacks are kept until the person enters it.
 */
import { hex } from '../../base/bytes.ts'
import { markDirty } from '../../base/screens.ts'
import { now } from '../../base/time.ts'
import { type NoteKey, noteOf } from '../../state/notes.ts'
import { state } from '../../state/state.ts'
import type { Contact, Hex, Message, PeerKey } from '../../state/types.ts'
import { addNote, capMessages, markUnreadable, REQ_AGE } from '../../store/index.ts'
import { memory } from '../memory.ts'
import { pskTag } from '../payload/psk-tag.ts'
import { neighbours } from '../ports.ts'
import { flushOutboxSoon } from '../sending/outbox.ts'
import { eachMine, repaintChat } from '../session/bubbles.ts'
import { isMid } from '../session/mids.ts'
import { requeueMsgs } from '../session/requeue.ts'
import { leaveBehind } from '../session/whereabouts.ts'
import { incoming } from './arrival.ts'

const LOCKQ_MAX = 64
const LOCKQ_HEX = 131_072
/** Texts and small control frames; a longer one leaves only the placeholder. */
const LOCKQ_FRAME = 4097

/** The peer's tag changed, or the own key. Nothing is ever downgraded: a mismatch is told once, and the wrapping stays. */
export function pskTagCheck(peer: PeerKey): void {
  const c = state.contacts[peer]
  if (!c?.sync) return
  if (holdSameKey(c)) {
    memory.pskDesyncNoted.delete(peer)
    return closedAgain(peer)
  }
  mayStayClosed(c)
  if (!c.psk || c.peerPskT === undefined || memory.pskDesyncNoted.has(peer)) return
  tellOnce(peer, c.peerPskT ? 'sys.pskMismatch' : 'sys.pskDesync')
}

const holdSameKey = (c: Contact): boolean => !!c.psk && hex(pskTag(c)) === c.peerPskT

/** Once both hold the same key, what may lie closed at the peer goes again; what is under way yet follows as soon as it has left. */
export function closedAgain(peer: PeerKey): void {
  const c = state.contacts[peer]
  if (!c?.sync || !holdSameKey(c)) return
  const again: Message[] = []
  eachMine(c, (m) => {
    const canGo = m.file ? neighbours.fileIsOffered(m) : isMid(m.mid) && m.text
    if (!m.pskMis || !canGo || m.pending || now() - m.ts >= REQ_AGE) return
    delete m.pskMis
    markUnreadable(m)
    // Without its counter no frame carries a file any more, and its link goes once more.
    if (m.file) leaveBehind(peer, m)
    else again.push(m)
  })
  if (!again.length) return
  requeueMsgs(peer, again)
  flushOutboxSoon()
}

/** What the peer has not confirmed by now met another key there, or none, and may not be kept: it goes again once both hold the same. */
function mayStayClosed(c: Contact, isMeant = (_: Message): boolean => true): void {
  eachMine(c, (m) => {
    if (m.psk && m.st !== 2 && isMeant(m)) m.pskMis = 1
  })
}

/**
 * The peer entered a key just now. Somebody invisible has not said before that they lacked it. What waits here meets that key, and the
 * tag beside this word may have sent it on its way again already: marked anew, it would go once more after it came.
 */
export function pskEntered(peer: PeerKey): void {
  mayStayClosed(state.contacts[peer]!, (m) => !m.pending)
  pskTagCheck(peer)
}

function tellOnce(peer: PeerKey, text: NoteKey): void {
  memory.pskDesyncNoted.add(peer)
  addNote(peer, text)
  repaintChat(peer)
}

/** The peer sends plain what it used to wrap: one line, until the layer confirms again. */
export function notePskDesync(peer: PeerKey): void {
  const c = state.contacts[peer]
  if (!c || c.blocked || memory.pskDesyncNoted.has(peer)) return
  tellOnce(peer, 'sys.pskDesync')
  markDirty('contacts')
}

/** The key was set or cleared by the person: its tag is another, and a mismatch may be told again. */
export function pskChanged(peer: PeerKey): void {
  const c = state.contacts[peer]
  if (c) {
    delete c.pskT
    mayStayClosed(c)
  }
  memory.pskDesyncNoted.delete(peer)
}

/** `payload`: still padded and wrapped. */
export function lockPush(peer: PeerKey, payload: Uint8Array, counter: number, mid: Hex | undefined): void {
  const c = state.contacts[peer]
  if (!c || c.blocked) return
  if (payload.length <= LOCKQ_FRAME) {
    const queue = (c.lockQ ??= [])
    queue.push({ d: hex(payload), r: counter, ...(mid && { m: mid }), t: now() })
    let size = queue.reduce((sum, frame) => sum + frame.d.length, 0)
    while (queue.length > LOCKQ_MAX || size > LOCKQ_HEX) size -= queue.shift()!.d.length
    state._mut++
  }
  lockedPlaceholder(peer)
}

/** Says that a message stays closed for lack of the shared secret; never twice in a row. */
function lockedPlaceholder(peer: PeerKey): void {
  const c = state.contacts[peer]
  if (!c || c.blocked || c.messages.at(-1)?.locked) return
  c.messages.push({ ...noteOf('sys.pskLockedHint'), locked: true })
  capMessages(c, peer)
  incoming(peer)
}

/**
 * Where a message stands that comes after later ones: a relay out of reach held it for longer than anybody waits, or it is a
 * file that took its time. It takes its place before them, as on its sender's screen, unless the reader is far beyond it and
 * would never see it there.
 */
import { state } from '../../state/state.ts'
import type { Message, PeerKey } from '../../state/types.ts'
import { sidOf } from '../session/identity.ts'

/** Lines that a phone shows at once. */
const IN_SIGHT = 12
const isInSight = (messages: readonly Message[], at: number, unread: number): boolean => messages.length - 1 - at - unread <= IN_SIGHT

/** `m` stands at the end of the chat. Only counters of one session tell an order, and an initial has none. */
export function takePlace(peer: PeerKey, m: Message): void {
  const { messages, lockQ } = state.contacts[peer]!
  const session = sidOf(peer)
  // A closed text that opens now may be of an earlier session; and the person looks for it at the end.
  const wasClosed = lockQ?.some((frame) => frame.r === m.rctr && frame.m === m.mid)
  if (!session || !m.rctr || wasClosed) return
  if (m.rctr > (state.ackRx[peer]?.n ?? 0)) m.early = session

  const end = messages.length - 1
  let at = end
  let next = Infinity
  for (let i = end - 1; i >= 0; i--) {
    const other = messages[i]!
    if (other.early !== session) continue
    const counter = other.rctrs?.[0] ?? other.rctr! // Resends added the later ones.
    if (counter < m.rctr || counter > next) break
    next = counter
    at = i
  }
  moveUp(state.contacts[peer]!, at)
}

/** `next`: the counter of what its sender wrote after it, though it went first. */
export function takePlaceBefore(peer: PeerKey, next: number): void {
  const at = state.contacts[peer]!.messages.findLastIndex(({ who, rctr, rctrs }) => who === 'them' && (rctr === next || rctrs?.includes(next)))
  if (next > 0 && at >= 0) moveUp(state.contacts[peer]!, at)
}

/** What stands at the end goes there. `isFar`: also where nobody would see it. */
export function moveUp({ messages, unread }: { messages: Message[]; unread: number }, at: number, isFar = false): void {
  const m = messages.at(-1)!
  if (messages[at] === m || !(isFar || isInSight(messages, at, unread))) return
  m.ts = Math.min(m.ts, messages[at]!.ts) // Times in a chat run downwards.
  messages.splice(at, 0, messages.pop()!)
}

/** Every call of the chats in memory, and how many were missed since somebody last looked. */
import { device } from '../../base/device.ts'
import { now } from '../../base/time.ts'
import { SAVED_KEY, state } from '../../state/state.ts'
import type { Contact, Message, PeerKey } from '../../state/types.ts'

const SEEN = 'zelna_calls_seen'

/** Ignored people are out of sight here, too. */
const inCallLog = ([key, c]: [PeerKey, Contact]): boolean => key !== SAVED_KEY && !c.saved && !c.blocked
const histories = (): [PeerKey, Contact][] => Object.entries(state.contacts).filter(inCallLog)

export interface LoggedCall {
  key: PeerKey
  contact: Contact
  entry: Message
}
/** The newest first. */
export const callLog = (): LoggedCall[] => histories()
  .flatMap(([key, contact]) => contact.messages.filter(({ who }) => who === 'call').map((entry) => ({ key, contact, entry })))
  .sort((a, b) => b.entry.ts - a.entry.ts)

const callsSeen = (): number => Number(device.get(SEEN)) || 0
export const markCallsSeen = (): void => void device.set(SEEN, String(now()))

let counted = { of: '', missed: 0 }

/** Asked at every repaint of the lists: histories are walked only when one of them grew. */
export function missedCalls(): number {
  const seen = callsSeen()
  const all = histories()
  const of = [seen, ...all.map(([key, { messages }]) => `${key}:${messages.length}:${messages.at(-1)?.ts ?? 0}`)].join('|')
  if (of !== counted.of) counted = { of, missed: all.reduce((sum, [, { messages }]) => sum + missedIn(messages, seen), 0) }
  return counted.missed
}

function missedIn(messages: readonly Message[], seen: number): number {
  let missed = 0
  for (let at = messages.length - 1; at >= 0 && messages[at]!.ts > seen; at--) {
    if (messages[at]!.who === 'call' && messages[at]!.outcome === 'missed') missed++
  }
  return missed
}

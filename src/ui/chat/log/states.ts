/** What the small marks of a message stand for. */
import { now } from '../../../base/time.ts'
import { supportsRead } from '../../../messaging/index.ts'
import type { Contact, Message } from '../../../state/types.ts'
import { fateOf } from '../../../store/index.ts'

export interface ReadState {
  /** 1: on a relay, 2: at the peer. Only peers that acknowledge let the client know. */
  ticks: 0 | 1 | 2
  /** Clear once the peer's read receipt came. */
  eye: '' | 'faint' | 'seen'
}

export function readState(m: Message, c: Contact | undefined): ReadState {
  const fate = fateOf(m)
  if (m.who !== 'me' || !c || fate === 'waits') return { ticks: 0, eye: '' }
  if (c.sync && fate === 'came') return { ticks: 2, eye: '' }
  const known = fate === 'read' ? 'seen' : m.sctr !== undefined ? 'faint' : ''
  return { ticks: c.sync && fate === 'sent' ? 1 : 0, eye: supportsRead(c) ? known : '' }
}

/** How much of a ring of length 100 is spent; the style animates from one second to the next. */
export function ringOffset(expiry: number, ttlMs: number, at = now()): string {
  const left = Math.min(1, Math.max(0, (expiry - at) / ttlMs))
  return (100 * (1 - left)).toFixed(1)
}

const CALL_KEYS = new Map([
  ['missed', 'call.hist.missed'], ['declined', 'call.hist.declined'], ['busy', 'call.hist.busy'], ['failed', 'call.hist.failed'],
  ['canceled', 'call.hist.canceled'],
])
/** The text key of a call entry. */
export function callLabelKey(m: Pick<Message, 'outcome' | 'dir'>): string {
  if (m.outcome === 'answered') return m.dir === 'in' ? 'call.hist.in' : 'call.hist.out'
  return CALL_KEYS.get(m.outcome ?? '') ?? 'call.hist.noAnswer'
}

export type SystemSign = 'locked' | 'key' | 'open' | 'timer'
const SIGNS: readonly (readonly [emoji: string, sign: SystemSign])[] = [
  ['🟢', 'locked'], ['🔐', 'key'], ['🔒', 'key'], ['🔓', 'open'], ['⏱', 'timer'],
]

/** A system line may begin with one of five signs, drawn as icons. */
export function cutSign(text: string): { sign?: SystemSign; rest: string } {
  const found = SIGNS.find(([emoji]) => text.startsWith(emoji))
  return found ? { sign: found[1], rest: text.slice(found[0].length).replace(/^\ufe0f/, '').trimStart() } : { rest: text }
}

/** «Word» in a system line leads to the encryption panel. */
export function readSystemLine(text: string, word: string): { sign?: SystemSign; pieces: { text: string; link: boolean }[] } {
  const { rest, ...sign } = cutSign(text)
  const link = `«${word}»`
  const pieces = rest.split(link).flatMap((piece, at) => [
    ...(at ? [{ text: link, link: true }] : []), ...(piece ? [{ text: piece, link: false }] : []),
  ])
  return { ...sign, pieces }
}

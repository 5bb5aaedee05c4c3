/** What the log shows of a conversation, from top to bottom. */
import type { Conversation } from '../../../chats/index.ts'
import type { Contact, Message } from '../../../state/types.ts'
import { dayKey, LIVE_N } from '../../../store/index.ts'
import { mayShow } from '../../../vault/index.ts'

export type Row =
  /** The way to older messages; `n` of them are loaded already, 0 when only the archive has more. */
  | { kind: 'earlier'; n: number }
  /** `loaded`: what follows came then, and was written nobody knows when. */
  | { kind: 'day'; time: number; loaded: boolean }
  /** What follows came after an absence: it may have been written long before. */
  | { kind: 'waited'; id: string }
  /** `joined`: it goes on where the same person just spoke. */
  | { kind: 'message'; m: Message; joined: boolean }
  /** Nobody has written yet. */
  | { kind: 'none' }

/** Only people and the own notes have an archive to page in. */
type History = Pick<Conversation, 'messages'> & Pick<Contact, '_older' | '_archCursor'>
export const historyOf = (chat: Conversation): History => chat.contact ?? chat

/**
 * From the oldest to the newest. Own ones that wait for a word of their reader stay live while all around them goes to the archive:
 * back from there it stands around them again. The newest never part.
 */
export function loadedMessages({ _older, messages }: History): readonly Message[] {
  if (!_older?.length) return messages
  const all: Message[] = []
  let next = 0
  for (const m of _older) {
    while (next < messages.length - LIVE_N && messages[next]!.ts < m.ts) all.push(messages[next++]!)
    all.push(m)
  }
  return [...all, ...messages.slice(next)]
}

/** So many of the newest have nothing missing between them. */
export const wholeLength = ({ _older, messages }: History): number => Math.min(messages.length, LIVE_N) + (_older?.length ?? 0)

/** By local id, or by the id a message shares with its copy at the other side: a quote names either. */
export function messageIn(chat: Conversation, id: string): Message | undefined {
  const all = loadedMessages(historyOf(chat))
  return all.find((m) => m.id === id) ?? all.find((m) => m.mid === id)
}

/** `limit`: how many of the newest messages. */
export function rowsOf(c: History, limit: number): Row[] {
  const all = loadedMessages(c)
  const start = Math.max(0, all.length - limit)
  const rows: Row[] = []
  if (start > 0 || (c._archCursor ?? 0) > 0) rows.push({ kind: 'earlier', n: start })
  let day: number | undefined
  let before = false
  let waited = false
  for (const m of all.slice(start)) {
    if (!mayShow(m.id)) continue
    // A message without a time stands where it is, and starts no day.
    const its = m.ts ? dayKey(m.ts) : day
    const loaded = !!m.post?.late
    if (its !== day || loaded !== before) rows.push({ kind: 'day', time: m.ts, loaded })
    day = its
    before = loaded
    if (m.who === 'them' || m.waited) {
      if (m.waited && !waited) rows.push({ kind: 'waited', id: m.id })
      waited = !!m.waited
    }
    const last = rows.at(-1)
    rows.push({ kind: 'message', m, joined: last?.kind === 'message' && last.m.who === m.who && last.m.from === m.from })
  }
  return rows.length ? rows : [{ kind: 'none' }]
}

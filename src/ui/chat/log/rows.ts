/** What the log shows of a conversation, from top to bottom. */
import type { Contact, Message } from '../../../state/types.ts'
import { dayKey } from '../../../store/index.ts'

export type Row =
  /** The way to older messages; `n` of them are loaded already, 0 when only the archive has more. */
  | { kind: 'earlier'; n: number }
  | { kind: 'day'; time: number }
  | { kind: 'message'; m: Message }

export function rowsOf(c: Pick<Contact, 'messages' | '_older' | '_archCursor'>, limit: number): Row[] {
  const all = c._older?.length ? [...c._older, ...c.messages] : c.messages
  const start = Math.max(0, all.length - limit)
  const rows: Row[] = []
  if (start > 0 || (c._archCursor ?? 0) > 0) rows.push({ kind: 'earlier', n: start })
  let day: number | undefined
  for (let at = start; at < all.length; at++) {
    const m = all[at]!
    const its = m.ts ? dayKey(m.ts) : day
    if (its !== day) rows.push({ kind: 'day', time: m.ts })
    day = its
    rows.push({ kind: 'message', m })
  }
  return rows
}

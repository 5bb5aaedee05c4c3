/**
 * The client's own lines in a chat. A note keeps the key of its text and the values in it, and is said in the language of the
 * moment. Only the client writes notes: what comes from others never chooses a key, and is at most a value.
 */
import { t } from '../base/text.ts'
import { mid, now } from '../base/time.ts'
import type { Message } from './types.ts'

/** Notes whose text belongs to a room. All are said from the first screen on, also where their room comes late. */
const OF_ROOMS = [
  'ct.introVia', 'file2.oldPeer', 'grp.forkWarn', 'inv.firstVia', 'mic.busy', 'mic.none', 'saved.linksGone', 'saved.peerDeleted', 'toast.fwdFail',
  'vid.readFail', 'vid.refuseFormat', 'vid.refuseStrip', 'vnote.noApi', 'vnote.noCam', 'vnote.noCodec', 'vnote.recErr', 'wl.cameVia',
  'wl.cameViaLink',
] as const
export type NoteKey = `sys.${string}` | (typeof OF_ROOMS)[number]

/** What is to be said, in whatever language. A value may itself be a text: `{ key }`. */
export type Wording = readonly [key: NoteKey, values?: Readonly<Record<string, string | number | { key: string }>>]

export function say([key, values]: Wording): string {
  const said = Object.entries(values ?? {}).map(([name, value]) => [name, typeof value === 'object' ? t(value.key) : value] as const)
  return t(key, Object.fromEntries(said))
}

/** Its text of today stands beside the key, for a page that does not know it. */
export const noteOf = (...note: Wording): Message => ({ who: 'sys', text: say(note), note, ts: now(), id: mid() })

/** What a note says now. Those of older versions have no key, and those of newer ones may have one without a text here. */
export function noteText({ note, text = '' }: Message): string {
  const isKnown = Array.isArray(note) && (String(note[0]).startsWith('sys.') || OF_ROOMS.includes(note[0] as never))
  const said = isKnown ? say(note) : text
  return isKnown && said === note[0] ? text : said
}

export const isNote = (m: Message | undefined, key: NoteKey): boolean =>
  m?.who === 'sys' && (m.note ? m.note[0] === key : m.text === t(key))

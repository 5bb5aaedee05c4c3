/** For whom something is fetched at all: a download tells that somebody is here. */
import { state } from '../../state/state.ts'
import type { Message, PeerKey } from '../../state/types.ts'
import { f2 } from '../records.ts'

/** The contact, or "g:" and a group's id. Only what is in memory is looked through. */
export function chatOf(m: Message): string | undefined {
  const known = f2.downloads[m.id]
  if (known) return known.k
  for (const [key, { messages, _older }] of Object.entries(state.contacts)) if (messages.includes(m) || _older?.includes(m)) return key
  const group = Object.values(state.groups).find(({ messages }) => messages.includes(m))
  return group && `g:${group.id}`
}

/** A stranger has to be accepted first. A group's member need not be known. */
export function isTrusted(m: Message): boolean {
  const key: PeerKey | undefined = m.from ?? chatOf(m)
  const c = key ? state.contacts[key] : undefined
  if (m.from) return !c?.blocked && !c?.unknown
  return !!c && !c.blocked && !c.unknown && !c.saved
}

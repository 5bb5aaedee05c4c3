/** What a query finds among everything held in memory. Older history lies sealed in the archive and is not read for it. */
import { t } from '../../base/text.ts'
import { state } from '../../state/state.ts'
import type { Contact, Message, PeerKey } from '../../state/types.ts'
import { addrOf, cardOf, nameOf } from '../../store/index.ts'
import type { Person } from '../list/people.ts'

/** More than this nobody reads: another letter narrows it. */
export const _SEARCH_CAP = { people: 24, messages: 30 }

export interface MessageHit {
  key: PeerKey
  c: Contact
  name: string
  m: Message
  text: string
}

const contains = (text: string | undefined, wanted: string): boolean => !!text && text.toLowerCase().includes(wanted)

/** By the name the person gave, or any part of an address. Ignored people and strangers are found too. */
export function findPeople(query: string): Person[] {
  const wanted = query.toLowerCase()
  return Object.entries(state.contacts)
    .filter(([, c]) => c.saved
      ? contains(t('menu.saved'), wanted)
      : contains(c.name, wanted) || contains(addrOf(c), wanted) || contains(cardOf(c), wanted))
    .slice(0, _SEARCH_CAP.people)
}

/** What people wrote, and the names of their files; the newest first. */
export function findMessages(query: string): MessageHit[] {
  const wanted = query.toLowerCase()
  const hits: MessageHit[] = []
  for (const [key, c] of Object.entries(state.contacts)) {
    for (const m of c.messages) {
      const text = m.who === 'me' || m.who === 'them' ? m.text || m.file?.name : undefined
      if (text && contains(text, wanted)) hits.push({ key, c, name: c.saved ? t('menu.saved') : nameOf(c), m, text })
    }
  }
  return hits.sort((a, b) => b.m.ts - a.m.ts).slice(0, _SEARCH_CAP.messages)
}

/** The found words with a little of what stands around them. */
export function _searchSnippet(text: string, query: string): string {
  const at = text.toLowerCase().indexOf(query.toLowerCase())
  if (at < 0) return cut(text, 0, 120)
  const start = Math.max(0, at - 32)
  const end = Math.min(text.length, at + query.length + 84)
  return (start > 0 ? '…' : '') + cut(text, start, end) + (end < text.length ? '…' : '')
}

/** Half an emoji at either end is left out. */
const cut = (text: string, start: number, end: number): string =>
  text.slice(start, end).replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '')

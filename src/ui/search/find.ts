/** What a query finds among everything held in memory. Older history lies sealed in the archive and is not read for it. */
import { bodyOf, conversations, type Conversation } from '../../chats/index.ts'
import type { Message } from '../../state/types.ts'

/** More than this nobody reads: another letter narrows it. */
const _SEARCH_CAP = { people: 24, messages: 30 }

export interface MessageHit {
  chat: Conversation
  m: Message
  text: string
}

/** By name, or any part of an address. Ignored people and strangers are found too. */
export const findByName = (query: string): Conversation[] =>
  conversations().filter((chat) => chat.isCalled(query.toLowerCase())).slice(0, _SEARCH_CAP.people)

/** What people wrote, and the names of their files; the newest first. Some systems write é as two signs, others as one. */
export function findMessages(query: string): MessageHit[] {
  const wanted = query.normalize().toLowerCase()
  const hits = conversations().flatMap((chat) => chat.messages.flatMap((m) => {
    const text = bodyOf(m).searched?.(m)?.normalize()
    return text?.toLowerCase().includes(wanted) ? [{ chat, m, text }] : []
  }))
  return hits.sort((a, b) => b.m.ts - a.m.ts).slice(0, _SEARCH_CAP.messages)
}

/** The found words with a little of what stands around them. */
export function _searchSnippet(text: string, query: string): string {
  const at = text.toLowerCase().indexOf(query.normalize().toLowerCase())
  if (at < 0) return cut(text, 0, 120)
  const start = Math.max(0, at - 32)
  const end = Math.min(text.length, at + query.length + 84)
  return (start > 0 ? '…' : '') + cut(text, start, end) + (end < text.length ? '…' : '')
}

/** Half an emoji at either end is left out. */
const cut = (text: string, start: number, end: number): string =>
  text.slice(start, end).replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '')

import type { Message } from './types.ts'

/** How it ends is written into the list that it stands in: nobody lets go of it before. */
export const isUnderWay = (m: Message): boolean => !!m.pending || !!m.failed || m.prog !== undefined

/** The newest ones, and what is still under way. The same list where that is all. */
export function latest(messages: Message[], most: number): Message[] {
  const from = messages.length - most
  return from > 0 ? messages.filter((m, at) => at >= from || isUnderWay(m)) : messages
}

/** Whoever is invisible confirms nothing, and their own words show what they have read. */
import { DAY_MS, now } from '../base/time.ts'
import type { Contact, Message } from '../state/types.ts'

/** What was sent before they last spoke counts as read. 0 for everybody else. */
export const answeredUntil = ({ hidAt, lastIn }: Contact): number => (hidAt && hidAt === lastIn && hidAt <= now() ? hidAt : 0)

/**
 * It goes once more only for a day, or all of a month would, again and again. One that some relay lacked may not have reached them.
 */
export const isAnswered = (c: Contact, m: Message): boolean => m.st === 1 && !!m.all && (m.sat ?? m.ts) < answeredUntil(c) - DAY_MS

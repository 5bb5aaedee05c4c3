/** What cleans a file is more than a chat needs to start. */
import { lateRoom } from '../base/late.ts'
import type { Wording } from '../state/notes.ts'
import type { PreparedFile } from './types.ts'

const cleaner = lateRoom(() => import('./prepare.ts'))

/** `why`: nothing may leave, and why. "unreadable": it went or changed since it was picked. */
export const prepareFile = async (file: Blob): Promise<PreparedFile | { why: Wording } | 'unreadable'> =>
  (await cleaner.load().catch(() => undefined))?.prepareFile(file) ?? { why: ['sys.fileNotCleaned'] }

/** What lies on this device may have been kept as it came: it is cleaned again before it goes to somebody. */
export const cleanAgain = async (file: PreparedFile): Promise<PreparedFile | { why: Wording }> =>
  (await cleaner.load().catch(() => undefined))?.cleanAgain(file) ?? { why: ['sys.fileNotCleaned'] }

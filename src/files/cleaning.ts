/** What cleans a file is more than a chat needs to start. */
import { lateRoom } from '../base/late.ts'
import { t } from '../base/text.ts'
import type { PreparedFile } from './types.ts'

const cleaner = lateRoom(() => import('./prepare.ts'))

/** `msg`: nothing may leave, and why. "unreadable": it went or changed since it was picked. */
export const prepareFile = async (file: Blob): Promise<PreparedFile | { msg: string } | 'unreadable'> =>
  (await cleaner.load().catch(() => undefined))?.prepareFile(file) ?? { msg: t('sys.fileNotCleaned') }

/** What lies on this device may have been kept as it came: it is cleaned again before it goes to somebody. */
export const cleanAgain = async (file: PreparedFile): Promise<PreparedFile | { msg: string }> =>
  (await cleaner.load().catch(() => undefined))?.cleanAgain(file) ?? { msg: t('sys.fileNotCleaned') }

/** What cleans a file is more than a chat needs to start: it comes with the first file that is to leave. */
import { t } from '../base/text.ts'
import { sriImport } from '../base/verified.ts'
import type { PreparedFile } from './types.ts'

let loading: Promise<typeof import('./prepare.ts')> | undefined

async function cleaner(): Promise<typeof import('./prepare.ts') | undefined> {
  loading ??= sriImport(() => import('./prepare.ts'))
  try {
    return await loading
  } catch (error) {
    // The next file may find the network whole again.
    loading = undefined
    console.warn('Zelna: what cleans files did not load:', error)
    return undefined
  }
}

/** `msg`: nothing may leave, and why. "unreadable": it went or changed since it was picked. */
export const prepareFile = async (file: Blob): Promise<PreparedFile | { msg: string } | 'unreadable'> =>
  (await cleaner())?.prepareFile(file) ?? { msg: t('sys.fileNotCleaned') }

/** What lies on this device may have been kept as it came: a video is cleaned again before it goes to somebody. */
export const cleanAgain = async (file: PreparedFile): Promise<PreparedFile | { msg: string }> =>
  (await cleaner())?.cleanAgain(file) ?? { msg: t('sys.fileNotCleaned') }

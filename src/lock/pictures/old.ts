/** Who learnt a code when its order lay open is told once that others may know it. */
import { uiAlert } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { mendOldRecord, noteOldRecordTold } from './record.ts'

const NOTICE_MS = 1500

export function warnOfOldPictures(): void {
  if (!mendOldRecord()) return
  setTimeout(() => void uiAlert(t('em.legacyNotice')).then(noteOldRecordTold), NOTICE_MS)
}

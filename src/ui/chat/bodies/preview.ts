/** The one line that stands for a text, or for a file. */
import { t } from '../../../base/text.ts'
import { vidIsVideo } from '../../../media/index.ts'
import type { FileRef } from '../../../state/types.ts'
import { fmtDur, linkParse } from '../../../store/index.ts'
import { vidFmtDur } from '../../../video/index.ts'
import { ZELLINK_RE } from '../text/address-tokens.ts'
import { beginningOf } from '../text/beginning.ts'

export function filePreview(file: Pick<FileRef, 'voice' | 'vnote' | 'dur' | 'mime' | 'name'>): string {
  if (file.voice) return t('prev.voice', { dur: fmtDur(file.dur ?? 0) })
  if (file.vnote) return t('prev.vnote', { dur: fmtDur(file.dur ?? 0) })
  if (vidIsVideo(file)) return t('prev.video', { dur: file.dur ? vidFmtDur(file.dur) : '' }).trim()
  return `📎 ${file.mime?.startsWith('image/') ? t('prev.image') : file.name || t('prev.file')}`
}

/** Cheap, and true wherever a token could stand: most texts are never scanned. */
const MAY_HOLD_ADDRESS = /ZELNA|zelna:|\/add|[0-9A-HJKMNP-RT-Z]{60}/i

/** A hundred letters of an address say nothing in a line: its kind does. Nor does a line, or a screen reader, need more than a bubble shows. */
export function textPreview(whole = ''): string {
  const text = beginningOf(whole)
  if (!MAY_HOLD_ADDRESS.test(text)) return text
  return text.replace(ZELLINK_RE, (token) => {
    const link = linkParse(token)
    if (!link?.ok || link.kind === 'name') return token
    return t(link.kind === 'channel' || link.kind === 'locator' ? 'link.channel' : 'link.contact')
  })
}

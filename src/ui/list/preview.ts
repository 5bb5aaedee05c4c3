/** One line that stands for a message: in the list, in a notice, in a question about it. */
import { t } from '../../base/text.ts'
import type { FileRef, Message } from '../../state/types.ts'
import { fmtDur, linkParse } from '../../store/index.ts'
import { ZELLINK_RE } from '../address-tokens.ts'

/** The chat draws these as icons of its system lines. */
const SYSTEM_SIGNS = ['🟢', '🔐', '🔒', '🔓', '⏱']

export function previewText(m: Message): string {
  if (m.fwd) return t('prev.channelPost', { name: m.fwd.name || t('channelName.fallback') })
  if (m.file) return filePreview(m.file)
  const text = withoutAddresses(m.text ?? '')
  const sign = SYSTEM_SIGNS.find((known) => text.startsWith(known))
  return sign ? text.slice(sign.length).trimStart() : text
}

function filePreview(file: FileRef): string {
  if (file.voice) return t('prev.voice', { dur: fmtDur(file.dur ?? 0) })
  if (file.vnote) return t('prev.vnote', { dur: fmtDur(file.dur ?? 0) })
  return `📎 ${file.mime?.startsWith('image/') ? t('prev.image') : file.name || t('prev.file')}`
}

/** Cheap, and true wherever a token could stand: most texts are never scanned. */
const MAY_HOLD_ADDRESS = /ZELNA|zelna:|\/add|[0-9A-HJKMNP-RT-Z]{60}/i

/** A hundred letters of an address say nothing in a line: its kind does. */
function withoutAddresses(text: string): string {
  if (!MAY_HOLD_ADDRESS.test(text)) return text
  return text.replace(ZELLINK_RE, (token) => {
    const link = linkParse(token)
    if (!link?.ok || link.kind === 'name') return token
    return t(link.kind === 'channel' || link.kind === 'locator' ? 'link.channel' : 'link.contact')
  })
}

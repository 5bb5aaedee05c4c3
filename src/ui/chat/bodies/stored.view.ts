/** A message whose own owner is not built yet: its line says what it is. */
import { t } from '../../../base/text.ts'
import { previewText, type Body } from '../../../chats/index.ts'
import { idbDelFile } from '../../../store/index.ts'
import { filePreview } from './preview.ts'
import { textBody, wordsAndTime } from './text.view.ts'

export const namedFile: Body = {
  preview: (m) => filePreview(m.file ?? {}),
  searched: (m) => m.text || m.file?.name,
  facts: (m) => [m.file?.name],
  draw: (m, bubble) => [wordsAndTime([document.createTextNode(previewText(m))], bubble.time())],
  deeds: (m) => (m.text ? { copy: m.text } : {}),
  forget(m) {
    if (m.file?.id) void idbDelFile(m.file.id)
  },
}

export const namedPost: Body = { ...textBody, preview: (m) => t('prev.channelPost', { name: m.fwd?.name || t('channelName.fallback') }) }

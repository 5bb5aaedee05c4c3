import { lineOf, t } from '../../base/text.ts'
import { previewText } from '../../chats/index.ts'
import type { Message } from '../../state/types.ts'

/** What was said last, in one line. */
export function lastLine(messages: readonly Message[]): string {
  const last = messages.at(-1)
  if (!last) return t('prev.none')
  return last.who === 'me' ? lineOf(t('prev.you'), previewText(last)) : previewText(last)
}

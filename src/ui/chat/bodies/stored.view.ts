/** A message whose own owner is not built yet: its line says what it is. */
import { t } from '../../../base/text.ts'
import type { Body } from '../../../chats/index.ts'
import { textBody } from './text.view.ts'

export const namedPost: Body = { ...textBody, preview: (m) => t('prev.channelPost', { name: m.fwd?.name || t('channelName.fallback') }) }

/** What the floors above need of the frame around the conversation. */
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { openConversation } from '../../chats/index.ts'
import { disguiseChanged } from '../../lock/index.ts'
import { plugSurroundings } from '../../messaging/index.ts'
import { fireOSNotify } from '../../platform/index.ts'
import { sayTrouble } from './connection.view.ts'

const DROPPED_MS = 4000

export function plugList(): void {
  // The window's title bears its name.
  disguiseChanged.on(() => markDirty('contacts'))
  plugSurroundings({
    maybeNotify: (key) => fireOSNotify(() => openConversation(key)),
    showDropped: (n) => sayTrouble(t('status.dropped', { n }), DROPPED_MS),
  })
}

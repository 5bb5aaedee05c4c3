/** What the floors above need of the frame around the conversation. */
import { t } from '../../base/text.ts'
import { openConversation } from '../../chats/index.ts'
import { plugSurroundings } from '../../messaging/index.ts'
import { fireOSNotify } from '../../platform/index.ts'
import { sayTrouble } from './connection.view.ts'
import { loadSelfStatus } from './self-status.ts'

const DROPPED_MS = 8000

/** Before the record is read: what it holds is settled by the own status. */
export function plugList(): void {
  loadSelfStatus()
  plugSurroundings({
    maybeNotify: (key) => fireOSNotify(() => openConversation(key)),
    showDropped: (n) => sayTrouble(t('status.dropped', { n }), DROPPED_MS),
  })
}

/** What the floors above need of conversations whether or not anybody looks. */
import { previewText } from '../chats/index.ts'
import { eraseSent } from '../files/index.ts'
import { plugGroups } from '../groups/index.ts'
import { plugNeighbours } from '../messaging/index.ts'
import { deleteSingleMessage, letGo } from './chat/deleting/delete.ts'
import { loadSelfStatus } from './own/self-status.ts'

/** Before the record is read: what it holds is settled by the own status, and what arrives meanwhile needs all of it. */
export function joinConversations(): void {
  loadSelfStatus()
  plugNeighbours({
    // The peer may take back what I sent, too.
    async deleteSingleMessage(peer, m) {
      eraseSent(m)
      await deleteSingleMessage(peer, m.id)
    },
    freeFileBytes(m) {
      eraseSent(m)
      letGo(m)
    },
    previewText,
  })
  plugGroups({ forget: letGo })
}

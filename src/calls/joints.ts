/** What the floors above ask about calls, and what calls follow. Called once by `src/app`, before the record is loaded. */
import { personBlocked } from '../contacts/index.ts'
import { lockBusy } from '../lock/index.ts'
import { plugNeighbours } from '../messaging/index.ts'
import { plugNet } from '../net/index.ts'
import { conversationGone } from '../state/news.ts'
import { plugVault, yieldIfAsked } from '../vault/index.ts'
import { partFrom } from './lifecycle.ts'
import { callChannelUp } from './meeting/supervisor.ts'
import { ports } from './ports.ts'
import { activeCall, callChanged, callUp, inCall } from './record.ts'

export function joinCalls(): void {
  plugNet({ calls: { activeCall: () => activeCall, callChannelUp } })
  plugNeighbours({
    callSupported: () => ports.supported(),
    call: () => (activeCall && !activeCall.done ? { peer: activeCall.key, active: activeCall.state === 'active' } : undefined),
  })
  plugVault({ keepsRole: callUp })
  conversationGone.on(partFrom)
  personBlocked.on(partFrom)
  let wasUp = false
  callChanged.on(() => {
    // One that only rings holds off no lock: else whoever calls keeps an absent person's account open.
    lockBusy('call', inCall())
    if (wasUp && !callUp()) void yieldIfAsked()
    wasUp = callUp()
  })
}

/** What the floors above ask about calls. Called once by `src/app`, before the record is loaded. */
import { plugNeighbours } from '../messaging/index.ts'
import { plugNet } from '../net/index.ts'
import { plugVoice } from '../voice/index.ts'
import { callChannelUp } from './meeting/supervisor.ts'
import { ports } from './ports.ts'
import { activeCall, inCall } from './record.ts'

export function joinCalls(): void {
  plugNet({ calls: { activeCall: () => activeCall, callChannelUp } })
  plugNeighbours({
    callSupported: () => ports.supported(),
    call: () => (activeCall && !activeCall.done ? { peer: activeCall.key, active: activeCall.state === 'active' } : undefined),
  })
  plugVoice({ inCall: () => inCall() || activeCall?.state === 'ringing_in' })
}

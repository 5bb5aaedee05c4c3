/** Hands a peer the key with which it rings at this phone, or takes it back. */
import type { PeerKey } from '../../state/types.ts'
import { save } from '../../vault/index.ts'
import { wirePlain } from '../payload/layer.ts'
import { neighbours } from '../ports.ts'
import { pqStale } from '../session/peer-keys.ts'
import { withSendLock } from '../session/lock.ts'
import { sendFrame } from './frames.ts'

/** After real traffic, so that it never goes alone. Also an invisible person's phone may be woken. */
export async function sendBell(key: PeerKey): Promise<void> {
  if (!neighbours.bell(key)) return
  await withSendLock(key, async () => {
    const due = neighbours.bell(key)
    // The next sweep seals it with the peer's fresh key.
    if (!due || pqStale(key) || !(await sendFrame(key, wirePlain(due.frame)))) return
    due.sealed()
    save('bell')
  }).catch(() => {}) // It stays due.
}

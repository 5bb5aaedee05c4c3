import { sriEnforced } from '../../base/verified.ts'
import { maskCfg } from '../../decoys/code.ts'
import { disguiseChanged } from '../../lock/index.ts'
import { noticeClicked } from '../notices.ts'
import { forgetDisguises } from './disguise.ts'
import { subscribeQueues } from './push.ts'
import { heedWorker, registerPushSW } from './registration.ts'

/** Once a start. A page in development changes under every copy that a worker would keep. */
export async function startWorker(): Promise<void> {
  if (!sriEnforced()) return
  heedWorker(noticeClicked)
  await registerPushSW()
  if (!maskCfg()) await forgetDisguises().catch(() => {})
  disguiseChanged.on(() => void subscribeQueues())
  await subscribeQueues()
}

import { LANG } from '../../base/text.ts'
import { sriEnforced } from '../../base/verified.ts'
import { maskCfg } from '../../decoys/code.ts'
import { disguiseChanged } from '../../lock/index.ts'
import { noticeClicked } from '../notices.ts'
import { forgetDisguises } from './disguise.ts'
import { keepNotice, subscribeQueues } from './push.ts'
import { heedWorker, registerPushSW } from './registration.ts'
import { keepLanguage } from './shell.ts'

/** Once a start. A page in development changes under every copy that a worker would keep. */
export async function startWorker(): Promise<void> {
  if (!sriEnforced()) return
  heedWorker(noticeClicked)
  await registerPushSW()
  if (!maskCfg()) await forgetDisguises().catch(() => {})
  disguiseChanged.on(() => {
    // Without a network nothing is subscribed, and what was before still rings: under the new name.
    void rememberLanguage()
    void subscribeQueues()
  })
  void rememberLanguage()
  await subscribeQueues()
}

/** Also after a switch: what works while the page is closed speaks it too. */
export async function rememberLanguage(): Promise<void> {
  const workers = globalThis.navigator?.serviceWorker
  if (!(await workers?.getRegistration().catch(() => undefined))) return
  // Until then it takes the page, with the language that it guessed.
  const { pushManager } = await workers.ready
  await keepLanguage(LANG).catch(() => {})
  if (await pushManager?.getSubscription().catch(() => null)) await keepNotice()
}

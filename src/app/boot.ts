/**
 * From the static page to a running client. The order protects data: a pending wipe ends before anything is read, the
 * record is chosen before the core exists, the writer role is known before the first write, and no step waits for a relay.
 */
import { device } from '../base/device.ts'
import { t } from '../base/text.ts'
import { withTimeout } from '../base/time.ts'
import { compileCore } from '../base/verified.ts'
import { openProfile } from '../contacts/index.view.ts'
import { coreInit, set_delivery_v2 } from '../core/index.ts'
import { applyI18n } from '../kit/index.view.ts'
import { armAutoLock, finishPendingWipe } from '../lock/index.ts'
import { openUnlockScreen, unlockFlow } from '../lock/index.view.ts'
import { effectiveServerKey } from '../net/index.ts'
import { tofuBanner } from '../net/index.view.ts'
import { adoptPick, argonWorkerPrecheck, idbDeviceSecret, keys, startVault, vaultBootPick } from '../vault/index.ts'
import { settleAccount, stampBirth } from './account.ts'
import { hideLoadingCover, showBootError, showLoadingCover } from './failure.view.ts'
import { guarded } from './guard.ts'
import { openRecord, shapeOf } from './opening.ts'
import { plugFloors } from './plugs.ts'
import { startRunning } from './running.ts'
import { wireScreens } from './screens.ts'

const CORE_START_MS = 20_000
/** With the diagnostic switch the core never answers, to see what a stalled start looks like. */
const STALLED_START_MS = 700

/** What the page's own scripts and its measuring tools meet at. */
interface PageHooks {
  __zelnaBootOk?: () => void
  __hideBootSplash?: () => void
  __zelnaWasmMem?: unknown
}
const page = globalThis as unknown as PageHooks

export async function boot(): Promise<void> {
  plugFloors()
  startVault()
  effectiveServerKey()
  await guarded('the banner of a changed relay key', tofuBanner)
  applyI18n()
  // A wiped record that may still lie there is not read; the next start tries again.
  if (!(await finishPendingWipe())) return showBootError()

  const pick = await vaultBootPick()
  const shape = shapeOf(pick.err ? null : pick.raw)
  // Painted before the core is there: on a slow line the wait would otherwise show a page with no prompt.
  if (shape.kind === 'password') openUnlockScreen()
  if (shape.kind === 'device') {
    page.__hideBootSplash?.()
    showLoadingCover()
  }
  const secret = idbDeviceSecret()
  try {
    await startCore()
  } finally {
    hideLoadingCover()
  }
  argonWorkerPrecheck()
  page.__hideBootSplash?.()
  page.__zelnaBootOk?.()

  keys.deviceSecret = await secret
  if (keys.deviceSecret) {
    keys.vaultKey = keys.deviceSecret
    keys.vaultSaltHex = null
  }
  adoptPick(pick)
  const opened = await openRecord(pick, { unlockFlow })
  if (opened.kind === 'stopped') return showBootError(undefined, opened.message)

  const account = await settleAccount(opened)
  if (account.kind === 'reload') return location.reload()
  if (account.kind === 'stopped') return showBootError(account.error, account.message)
  if (account.fresh) stampBirth()

  await guarded('the automatic lock', armAutoLock)
  await guarded('the wiring', wireScreens)
  await startRunning()
  if (account.fresh) await guarded('the first sheet', () => openProfile({ first: true }))
  page.__hideBootSplash?.()
  page.__zelnaBootOk?.()
}

async function startCore(): Promise<void> {
  const stalled = device.get('zelna_boot_stall') === '1'
  const starting = stalled ? new Promise<never>(() => {}) : compileCore().then(coreInit)
  const core = await withTimeout(starting, stalled ? STALLED_START_MS : CORE_START_MS, 'core')
  page.__zelnaWasmMem = core.memory
  set_delivery_v2(true)
}

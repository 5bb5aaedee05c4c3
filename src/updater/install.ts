/**
 * Hands a release over to be installed. That ends this process: the next one goes on from the last record, so a key that was
 * used after it would be used twice. Nothing new is sealed from here on, and the shell is asked only once all lies on the disk.
 */
import { device } from '../base/device.ts'
import { toast } from '../base/screens.ts'
import { shellOffers } from '../base/shell.ts'
import { LANG, t } from '../base/text.ts'
import { sleep } from '../base/time.ts'
import { comeToRest, settingsKept } from '../lock/index.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { relayBusy, saveAhead, saveNow, vaultSettle, verifyPersisted } from '../vault/index.ts'
import { nupResync } from './download/pump.ts'
import { nupNative } from './native.ts'
import { NUP_LS_PENDING } from './settings.ts'
import { nup, nupCallActive, nupEmit } from './state.ts'

const NUP_INSTALL_WAIT_MS = 20_000
/** A store of the web view is on the disk some time after it said so. */
const NUP_SETTLE_ANDROID_MS = 6000
/** The desktop's shell ends this process, or it was called off. */
const EXIT_MS = 15_000
const WATCH_MS = 1500
const NUP_INSTALL_HARDCAP = 800
const NEVER_STARTED = 40

let watch: ReturnType<typeof setInterval> | undefined

/** Sending goes on. */
function nupInstallEnd(): void {
  clearInterval(watch)
  watch = undefined
  run.nupInstalling = run._fetchFrozen = nup.installing = false
  nupEmit()
}

/** What a second use of a key would come from. */
const sealedIsSaved = (): boolean => !run.saveWedged && verifyPersisted() && run._sendsInFlight === 0 && run._batchSealing === 0

async function allIsSaved(): Promise<boolean> {
  saveNow('nup')
  await vaultSettle()
  const quiet = (): boolean => sealedIsSaved() && !state._outqTotal && !relayBusy() && !run._spoolDirty
  await comeToRest({ waitMs: NUP_INSTALL_WAIT_MS, isQuiet: () => run.saveWedged || quiet() })
  // Nothing may leave before a record lands again, whoever asks.
  if (!(await saveAhead('nup'))) run.saveWedged = true
  return sealedIsSaved()
}

export async function nupInstall(): Promise<void> {
  if (nup.state !== 'ready' || run.nupInstalling || nupCallActive()) return
  const version = nup.descriptor?.version ?? ''
  run.nupInstalling = nup.installing = true
  nupEmit()
  const fail = (key?: string): void => {
    device.remove(NUP_LS_PENDING)
    nupInstallEnd()
    if (key) toast(t(key, { v: version }))
  }
  try {
    if (!(await allIsSaved())) return fail('upd.failed')
    if (nupNative.platform === 'android' && !shellOffers('ZelnaVault.vaultRead')) await sleep(NUP_SETTLE_ANDROID_MS)
    // Somebody may have called meanwhile.
    if (nupCallActive()) return fail()
    device.set(NUP_LS_PENDING, version)
    await settingsKept()
    const { error } = await nupNative.install(LANG)
    // The phone's installer may be in front all the same.
    if (error === 'timeout' && nupNative.platform === 'android') return nupWatchAndroidInstall(version)
    if (error === 'cancelled') return fail()
    if (error) return fail(error === 'perm' || error === 'background' ? 'upd.perm' : 'upd.failed')
    if (nupNative.platform === 'android') return nupWatchAndroidInstall(version)
    setTimeout(() => run.nupInstalling && nupInstallEnd(), EXIT_MS)
  } catch {
    fail('upd.failed')
  }
}

/** The system's installer is in front, and may end this process at any moment until it says otherwise. */
function nupWatchAndroidInstall(version: string): void {
  let ticks = 0
  let live = false
  const finish = (failed = false): void => {
    device.remove(NUP_LS_PENDING)
    nupInstallEnd()
    if (failed) toast(t('upd.failed', { v: version }))
    void nupResync()
  }
  clearInterval(watch)
  const mine = watch = setInterval(async () => {
    if (++ticks > NUP_INSTALL_HARDCAP) return finish()
    const status = await nupNative.status()
    // It may have been asked about an installation that is over by now.
    if (status.error || watch !== mine) return
    const its = status.install?.state ?? 'idle'
    if (its === 'ok') nupInstallEnd()
    else if (its === 'pending' || its === 'starting') live = true
    else if (its === 'failed') finish(true)
    else if (its === 'aborted' || live || ticks > NEVER_STARTED) finish()
  }, WATCH_MS)
}

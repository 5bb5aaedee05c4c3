/**
 * The running client: what a crash interrupted is taken up, the spool is drained before anything new is fetched, and the
 * loops start at once. No step waits for a relay; every loop looks by itself whether one is there.
 */
import { bkCardArm, exportAccount } from '../backup/index.view.ts'
import { warmRooms } from '../base/late.ts'
import { markDirty } from '../base/screens.ts'
import { shell } from '../base/shell.ts'
import { sleep } from '../base/time.ts'
import { pollChannels } from '../channels/index.ts'
import { avBootCheck } from '../contacts/index.ts'
import { loadGlass } from '../glass/index.view.ts'
import { painted } from '../kit/index.view.ts'
import { startSos, warnOfOldPictures } from '../lock/index.ts'
import { drainSpool, jitterLoop, startMessaging } from '../messaging/index.ts'
import {
  bringUpAll, currentServersText, installNetHooks, maybeDirFallback, maybeFailover, maybeRotateSpk, nupScheduleVersionPoll,
  seedCachedFallback, slotLoop, startRelayProbe, tendKeys,
} from '../net/index.ts'
import { healLoopback, startWorker } from '../platform/index.ts'
import { showDurabilityBanner, watchInstall, watchReleases } from '../platform/index.view.ts'
import { archiveSweep, gcFiles, sweepExpired } from '../store/index.ts'
import { refreshPresenceRows } from '../ui/index.view.ts'
import { coalesceOn, saveInSteps } from '../vault/index.ts'
import { guarded } from './guard.ts'

const every = (ms: number, task: () => unknown): void => void setInterval(task, ms)

export async function startRunning(): Promise<void> {
  markDirty('contacts', 'chat')
  // Before anything is dialled: on a slow phone the first second belongs to the lists.
  await painted()
  // Each in a task of its own, so that a slow phone answers to presses in between.
  for (const [what, step] of [['the first save', saveInSteps], ['the spool', drainSpool], ['the expiry sweep', sweepExpired]] as const) {
    await guarded(what, step)
    await sleep(0)
  }
  await guarded('the relay pool', () => {
    seedCachedFallback()
    void bringUpAll(currentServersText())
    installNetHooks()
  })
  // None of them must take the others along.
  for (const start of loops) await guarded('a loop', start)
}

/** Looks at the pool only, so its rhythm needs no stretching while nobody looks. */
function watchOutage(): void {
  setTimeout(async () => {
    await guarded('the watch over the pool', () => {
      maybeFailover()
      maybeDirFallback()
    })
    watchOutage()
  }, 4000 + Math.random() * 2000)
}

/** They run as long as the page. */
const loops: readonly (() => unknown)[] = [
  startMessaging,
  () => jitterLoop(tendKeys, 25_000, 20_000),
  () => {
    setTimeout(() => void pollChannels(), 3500)
    jitterLoop(pollChannels, 15_000, 15_000)
  },
  () => every(3_600_000, maybeRotateSpk),
  watchOutage,
  slotLoop,
  startRelayProbe,
  () => every(3000, sweepExpired),
  () => void setTimeout(() => {
    void gcFiles()
    every(300_000, gcFiles)
  }, 15_000),
  avBootCheck,
  () => bkCardArm(showDurabilityBanner),
  startSos,
  warnOfOldPictures,
  () => void startWorker(),
  watchReleases,
  nupScheduleVersionPoll,
  async () => shell() && (await import('../updater/index.view.ts')).startUpdater(),
  () => watchInstall(exportAccount),
  () => void setTimeout(healLoopback, 20_000),
  () => void setTimeout(warmRooms, 2000),
  () => void setTimeout(loadGlass, 3000),
  () => every(30_000, refreshPresenceRows),
  () => coalesceOn() && void setTimeout(() => {
    void archiveSweep()
    every(300_000, archiveSweep)
  }, 30_000),
]

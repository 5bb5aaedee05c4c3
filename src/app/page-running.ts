/** What runs in an open page beside the client itself: what it shows, and what the browser or a shell has to be asked for. */
import { exportAccount } from '../backup/index.view.ts'
import { warmRooms } from '../base/late.ts'
import { markDirty } from '../base/screens.ts'
import { shell } from '../base/shell.ts'
import { sleep } from '../base/time.ts'
import { loadGlass } from '../glass/index.view.ts'
import { painted } from '../kit/index.view.ts'
import { startWorker } from '../platform/index.ts'
import { watchInstall, watchReleases } from '../platform/index.view.ts'
import { sweepExpired } from '../store/index.ts'
import { refreshPresenceRows } from '../ui/index.view.ts'
import { argonWorkerPrecheck, saveAlong } from '../vault/index.ts'
import { guarded } from './guard.ts'
import { running, startRunning } from './running.ts'

export async function runPage(): Promise<void> {
  // Whose time ran out while the page was closed is never seen again. The first save, which comes in steps, takes that along.
  sweepExpired(saveAlong)
  markDirty('contacts', 'chat')
  // Before anything is dialled: on a slow phone the first second belongs to the lists.
  await painted()
  await startRunning()
  void startBesides()
}

/** Where the start leads a person, a greeting or a chat, comes first: each of these waits for a task of its own. */
async function startBesides(): Promise<void> {
  for (const start of besides) {
    await sleep(0)
    await guarded('what runs beside', start)
  }
}

const besides: readonly (() => unknown)[] = [
  argonWorkerPrecheck,
  () => void startWorker(),
  watchReleases,
  async () => shell() && (await import('../updater/index.view.ts')).startUpdater(),
  () => watchInstall(exportAccount),
  () => running.after(2000, warmRooms),
  () => running.after(3000, loadGlass),
  () => running.every(30_000, refreshPresenceRows),
]

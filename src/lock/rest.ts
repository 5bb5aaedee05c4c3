/**
 * How every end of the page begins, be it a lock, a quit, an install or an import. What comes after is each caller's own: from
 * its last step on nothing can be saved any more, and an install may still be called off.
 */
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { sleep, withTimeout } from '../base/time.ts'
import { run } from '../state/run.ts'
import { saveFlush } from '../vault/index.ts'
import { ports } from './ports.ts'

/** How long an end waits for the envelope in hand. */
const ENVELOPE_MS = 1000
const LOOK_MS = 40
const SETTINGS_MS = 1000

interface Rest {
  waitMs?: number
  /** What must have come to its end, beside the envelope in hand. */
  isQuiet?(): boolean
}

/** Never raises: whoever asked for the end gets it. Mailboxes stay shut until `run._fetchFrozen` is taken back. */
export async function comeToRest({ waitMs = ENVELOPE_MS, isQuiet = () => true }: Rest = {}): Promise<void> {
  // A fetch empties a mailbox: what came after the last record would be gone.
  run._fetchFrozen = true
  // A record written while an envelope is half applied holds its spent key without its message.
  // A clock on the wall may be set back meanwhile.
  for (const began = performance.now(); (run._envBusy > 0 || !isQuiet()) && performance.now() - began < waitMs;) await sleep(LOOK_MS)
  for (const step of [ports.keepDraft, saveFlush]) {
    try {
      step()
    } catch (error) {
      console.warn('Zelna: coming to rest:', messageOf(error))
    }
  }
}

/** The settings of this device too are on the disk, or cannot get there. */
export const settingsKept = (): Promise<unknown> => withTimeout(device.kept(), SETTINGS_MS).catch(() => {})

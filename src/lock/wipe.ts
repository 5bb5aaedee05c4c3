/**
 * Erases every trace of the client on this device. What the reload cuts short, the next start finishes: the flag for that
 * stands before any other tab hears of it.
 */
import { device } from '../base/device.ts'
import {
  broadcastWipe, deleteIndexedStores, forgetKeys, markWipe, removeDeviceTraces, sessKeyClear, vaultClearNative,
  wipeSessionTraces,
} from '../vault/index.ts'
import { ports } from './ports.ts'
import { dropCall } from './sos/left.ts'

const QUIET = 'zelna_quiet_boot'

/**
 * Only starts it; the caller ends with `wipeReload`. `keepServers`: a fresh start that the person chose keeps the relay
 * list, and shows no welcome. A panic looks like a first visit. `called`: a call for help is on its way until then, which needs
 * the network's engine, and its place on the disk.
 */
export function wipeLocalData(keepServers: boolean, called?: Promise<unknown>): void {
  const steps = [
    // First of all, or a waiting save would bring back what goes now.
    forgetKeys,
    sessKeyClear,
    wipeSessionTraces,
    () => removeDeviceTraces(keepServers ? ['zelna_servers'] : []),
    markWipe,
    () => void (keepServers && device.set(QUIET, '1')),
    // The record before the rest: an account that a killed browser brings back must still have its call for help.
    () => void vaultClearNative().then(() => wipeStores(called)),
    ports.wipeNames,
    () => void (called ?? dropCall()),
    broadcastWipe,
  ]
  for (const step of steps) {
    try {
      step()
    } catch {
      // The others must still happen, and nothing may be told: somebody may be watching.
    }
  }
}

/** Unless another tab has finished the wipe meanwhile: a new account may have begun there. */
async function wipeStores(called?: Promise<unknown>): Promise<void> {
  if (device.get('zelna_wipe_sw') === '1') await Promise.all([deleteIndexedStores(), wipeLeftovers(called)])
}

/** Stores of accounts that were set aside, and what the page's worker knows of its use. */
export async function wipeLeftovers(called?: Promise<unknown>): Promise<void> {
  const quietly = (work: Promise<unknown>) => work.catch(() => {})
  await Promise.all([
    quietly(ports.wipeShell()),
    quietly((async () => {
      if (called) await called
      await ports.wipeEngine?.()
    })()),
    quietly((async () => {
      for (const { name } of (await globalThis.indexedDB?.databases?.()) ?? []) {
        if (name && /^zelna-(files|arch|names)\./.test(name)) indexedDB.deleteDatabase(name)
      }
    })()),
    quietly(ports.leaveOnlyPage()),
  ])
}

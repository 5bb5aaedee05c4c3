/**
 * The phone says when the client locks: as soon as its screen goes dark. That happens many times a day, and what was fetched
 * is gone from its relay, so the client first comes to rest and leaves nothing half done.
 */
import { bytesEq, hex } from '../base/bytes.ts'
import { shellOffers } from '../base/shell.ts'
import { sleep, withTimeout } from '../base/time.ts'
import { inCall } from '../calls/index.ts'
import { _relock, comeToRest as pageRests } from '../lock/index.ts'
import { run } from '../state/run.ts'
import { state } from '../state/state.ts'
import { hasVault, keys, save, saveFlush, vaultDurable, vaultInFlight } from '../vault/index.ts'
import { dev, devKsOn, wrapInfo } from './device-secret.ts'
import { codeOf, ksCall, switchedOn, type Answer } from './key-store.ts'
import { apkNotifyFlush } from './notices.ts'
import { lockNative } from './password-wrap.ts'
import { devEnsure, needsUpkeep, transitionsSettled } from './upkeep.ts'
import { claimWatch, watchPush } from './watch.ts'

export const BGLOCK = 'zelna_bglock'
const GRACE_MS = 10_000
const HOLD_MS = 180_000
const PROOF_MS = 6000
const QUIET_MS = 6000
const DURABLE_MS = 5000
const TRANSITION_MS = 3000
const PROBE_MS = 2500
const WATCH_MS = 1500
const UPKEEP_MS = 120_000

/** So that the shell can tell a reloaded page from the one that it is locking. */
export const doc = hex(crypto.getRandomValues(new Uint8Array(8)))

export const bgLockCfg = (): boolean => shellOffers('ZelnaVault.ksMix') && switchedOn('ZELNA_BGLOCK', BGLOCK)

/** Never fails: no lock may wait for a shell that gives no answer. */
export const lockCall = (method: string, args: object = {}): Promise<Answer | undefined> => ksCall(method, { ...args, doc }).catch(() => undefined)

/** An account without a password may be locked with the phone: its secret surely comes back. */
export const devLockOn = (): boolean => shellOffers('ZelnaVault.lockAway') && devKsOn() && bgLockCfg() && !keys.vaultSaltHex
  && !!keys.deviceSecret && bytesEq(keys.deviceSecret, keys.vaultKey) && dev.held?.wrap === 'ks'

/** The phone locks the account with its screen, which therefore has to go dark, except while somebody talks. */
export const screenRests = (): boolean => bgLockCfg() && hasVault() && !inCall()

/** Tells the phone whether there are keys to drop. */
export async function lockArm(): Promise<void> {
  const screen = devLockOn()
  const armed = (screen || (!!keys.vaultSaltHex && !!keys.vaultKey)) && bgLockCfg() && !run.locking
  const answer = await lockCall('lockState', { armed, graceMs: GRACE_MS, screen })
  if (armed && answer?.['lockNow'] === true) _relock('phone')
}

/** Looks after the device secret, and tells the phone where that changes whether it may lock: the secret must surely come back. */
export async function tendSecret(force = false): Promise<void> {
  const before = devLockOn()
  await devEnsure(force)
  if (devLockOn() !== before) await lockArm()
}

/** Another screen of the phone is about to cover the page. */
export const lockHold = (ms = HOLD_MS): void => void lockCall('lockHold', { ms })

/** The phone may lock now: nothing is in flight any more, and what opens the account again surely comes back. */
export async function comeToRest(): Promise<boolean> {
  const open = !keys.vaultSaltHex
  if (open && (!devLockOn() || inCall())) return decline()
  void lockCall('lockAck', { phase: 'start' })
  const proven = open ? withTimeout(secretComesBack(), PROOF_MS).catch(() => false) : Promise.resolve(true)
  await pageRests({ waitMs: QUIET_MS, isQuiet: () => !run.pollingId && !run.pollingSess && !run.pollingQueues })
  if (!(await proven)) {
    run._fetchFrozen = false
    void tendSecret(true)
    return decline()
  }
  if (open && state.selected && state.contacts[state.selected]) {
    state._relockSel = state.selected
    save('relock')
  }
  saveFlush()
  // From here on the phone rings.
  apkNotifyFlush()
  await withTimeout(watchPush(false, doc), WATCH_MS).catch(() => {})
  if (vaultInFlight()) void lockCall('lockAck', { phase: 'flush' })
  await withTimeout(vaultDurable(), DURABLE_MS).catch(() => {})
  await lockNative()
  return true
}

function decline(): false {
  void lockCall('lockKeep').then(() => claimWatch(doc))
  return false
}

/** The chip still has the key under which the secret lies. */
async function secretComesBack(): Promise<boolean> {
  await Promise.race([transitionsSettled(), sleep(TRANSITION_MS)])
  const id = dev.held?.wrap === 'ks' ? dev.held.id : ''
  for (let attempt = 0; id && attempt < 3; attempt++) {
    if (attempt) await sleep(400)
    const probe = wrapInfo(await withTimeout(ksCall('devProbe'), PROBE_MS).catch((error: unknown): Answer => ({ state: codeOf(error) })))
    if (probe.state === 'ok' || probe.state === 'locked') return probe.id === id && dev.held?.id === id
    if (probe.state !== 'busy') return false
  }
  return false
}

/** Follows the phone for the life of the page. */
export function followPhone(): void {
  addEventListener('zelnalock', () => _relock('phone'))
  // A picker covers the page, and the phone would take that for leaving.
  document.addEventListener('click', ({ target }) => {
    if (target instanceof HTMLInputElement && target.type === 'file') lockHold()
  }, true)
  document.addEventListener('visibilitychange', () => void (document.hidden || tendSecret()))
  setInterval(() => void (needsUpkeep() && tendSecret()), UPKEEP_MS)
}

/** For tests: this account, and addresses of others. */
import { hex } from '../base/bytes.ts'
import { device } from '../base/device.ts'
import { plugScreens, type Screens } from '../base/screens.ts'
import { now } from '../base/time.ts'
import { account_new, account_sign, queue_card } from '../core/index.ts'
import { clearRun } from '../state/run.ts'
import { clearState, state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { keys, syncIdentity } from '../vault/index.ts'

/** A fresh account in an empty client; gives the notices that the person gets to see. */
export function freshClient(): string[] {
  clearState()
  clearRun()
  for (const key of device.keys()) device.remove(key)
  keys.vaultKey = null
  state.account = account_new()
  syncIdentity()
  const notices: string[] = []
  const screens: Screens = {
    toast: (text) => void notices.push(text),
    uiAlert: async (text) => void notices.push(text),
    uiConfirm: async () => true,
    uiPrompt: async () => undefined,
    markDirty() {},
  }
  plugScreens(screens)
  return notices
}

export interface Friend {
  key: PeerKey
  account: Uint8Array
  /** As it stands in their profile; another label is another queue of theirs. */
  card(label?: bigint): string
}
export function friend(): Friend {
  const account = account_new()
  return { key: hex(account_sign(account)), account, card: (label = 0n) => queue_card(account, label, true) }
}

/** From here on another tab is the one that writes. */
export function onlyRead(): void {
  keys.vaultKey = new Uint8Array(32)
  device.set('zelna_liveness', JSON.stringify({ id: 'another tab', ts: now() }))
}

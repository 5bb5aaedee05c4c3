/** Money that nobody can trace. All of it comes late: with the first press, or when something of it waits from before. */
import { messageOf } from '../base/errors.ts'
import { signal } from '../base/signal.ts'
import { sriImport } from '../base/verified.ts'
import { namesState } from '../names/index.ts'
import { state } from '../state/state.ts'
import { may } from '../vault/index.ts'
import type { WalletRoom } from './room.ts'

export type { WalletRoom, WalletState } from './room.ts'

let room: WalletRoom | undefined
let coming: Promise<WalletRoom> | undefined

/** It is there, whoever asked for it. */
export const walletBegan = signal<WalletRoom>()

/** The only one of this page: two would each spend the same notes. Fails where there is no network of names; the next press tries again. */
export function walletRoom(): Promise<WalletRoom> {
  return (coming ??= sriImport(() => import('./room.ts')).then(({ beginWallet }) => beginWallet()).then((begun) => {
    room = begun
    walletBegan.emit(begun)
    return begun
  }).catch((error: unknown) => {
    coming = undefined
    throw error
  }))
}

/**
 * A transfer that was confirmed goes by itself, and a voucher is taken by itself, whether or not anybody looks. But first this device has
 * heard of the network as every other one: whoever asks for money right after a start tells relays that some waits.
 */
export function maybeWallet(): void {
  const { i = [], p = [] } = (state.nsVault.nsWallet2 ?? {}) as { i?: { err?: string }[]; p?: unknown[] }
  const waits = p.length > 0 || i.some(({ err }) => !err)
  const { network, sync } = namesState()
  if (room?.state().isOpen || !waits || network !== 'ready' || !sync?.agree || !may('publish')) return
  walletRoom().then((begun) => begun.open()).catch((error) => console.warn('Zelna: wallet:', messageOf(error)))
}

/**
 * An old copy of the account is in use again: codes may have been given away since, and what waits in it may have been sent. With
 * fewer writes than this device has counted it passes for one from elsewhere, until the open wallet has written what it makes of it.
 */
export function walletPutBack(isHearsay = false): void {
  const { nsWallet2 } = state.nsVault
  if (!nsWallet2) return
  state.nsVault.nsWallet2 = { ...nsWallet2, g: 0 }
  room?.wentBack(isHearsay)
}

export function wipeWallet(): void {
  room?.wipe()
  room = coming = undefined
}

/** Money that nobody can trace. All of it comes late: with the first press, or when something of it waits from before. */
import { messageOf } from '../base/errors.ts'
import { sriImport } from '../base/verified.ts'
import { namesState } from '../names/index.ts'
import { state } from '../state/state.ts'
import { may } from '../vault/index.ts'
import type { WalletRoom } from './room.ts'

export type { WalletRoom, WalletState } from './room.ts'

let room: WalletRoom | undefined
let coming: Promise<WalletRoom> | undefined

export function walletRoom(): Promise<WalletRoom> {
  return (coming ??= sriImport(() => import('./room.ts')).then(({ beginWallet }) => beginWallet()).then((begun) => (room = begun)).catch((error: unknown) => {
    coming = undefined
    throw error
  }))
}
export const walletRoomNow = (): WalletRoom | undefined => room

/** A transfer that was confirmed goes by itself, and a voucher is taken by itself, whether or not anybody looks. */
export function maybeWallet(): void {
  const { i = [], p = [] } = (state.nsVault.nsWallet2 ?? {}) as { i?: { err?: string }[]; p?: unknown[] }
  const waits = p.length > 0 || i.some(({ err }) => !err)
  if (coming || !waits || namesState().network !== 'ready' || !may('publish')) return
  walletRoom().then((begun) => begun.open()).catch((error) => console.warn('Zelna: wallet:', messageOf(error)))
}

export function wipeWallet(): void {
  room?.wipe()
  room = coming = undefined
}

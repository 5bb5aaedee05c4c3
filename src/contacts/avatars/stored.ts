/** The pictures on this device: sealed in the file store, each under an id that the record names. */
import { markDirty } from '../../base/screens.ts'
import { signal } from '../../base/signal.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'
import { deleteOnceSaved, fileKeysState, storeFile } from '../../store/index.ts'
import { save } from '../../vault/index.ts'
import { forgetAddress } from './addresses.ts'
import { exchange } from './memory.ts'

/** Somebody's picture is another one, or may be seen now or no longer; null: the own one. Sheets that show it follow. */
export const pictureChanged = signal<PeerKey | null>()

export function avRepaint(key: PeerKey | null): void {
  markDirty('contacts', ...(key && key === state.selected ? ['chat' as const] : []))
  pictureChanged.emit(key)
}

/** Held against the store's collection until the record names it. Nothing when it could not be written. */
export const avStore = (picture: Uint8Array): Promise<string | null> => storeFile(picture, { tries: 1 })

/** Null: the store gives no answer. That is never taken for "gone". */
export async function avIdbHas(id: string): Promise<boolean | null> {
  const found = await fileKeysState(id)
  return found && found === 'ok'
}

export function avDropBlob(id: string): void {
  void deleteOnceSaved(id, 'avatar')
  forgetAddress(id)
}

/** The contact's picture goes from this device. */
export function avDropPeer(key: PeerKey): void {
  const c = state.contacts[key]
  if (!c) return
  const { avBlob } = c
  for (const field of ['avBlob', 'avTag', 'avMime'] as const) delete c[field]
  exchange._avRx.delete(key)
  if (avBlob) avDropBlob(avBlob)
  save('avatar')
  avRepaint(key)
}

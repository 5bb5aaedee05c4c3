import { wireOut, wirePlain } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { PeerKey } from '../../state/types.ts'

/** Under the shared secret only once the other side has proven it: nobody asks for a frame again that could not be opened. */
export const avWire = (key: PeerKey, frame: Uint8Array): Uint8Array =>
  state.contacts[key]?.pskOk ? wireOut(key, frame) : wirePlain(frame)

import { state } from '../../state/state.ts'
import { save } from '../../vault/index.ts'

/** Seals every stored file and archived message. Made on the first write that needs it; a new password leaves it as it is. */
export function ensureFileKey(): Uint8Array {
  if (!state.fileKey) {
    state.fileKey = crypto.getRandomValues(new Uint8Array(32))
    save('file-key')
  }
  return state.fileKey
}

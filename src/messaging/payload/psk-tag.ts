/** A short tag that names which pre-shared key is held and reveals nothing of it. It rides every frame. */
import { enc, hex, unhex } from '../../base/bytes.ts'
import { wake_tag_derive } from '../../core/index.ts'
import { state } from '../../state/state.ts'
import type { Contact, Message } from '../../state/types.ts'

/** Sixteen characters that every client hashes alike. Another value would make equal keys look different. */
const TAG_LABEL = enc('zelna/psk-tag/v1')

export function pskTag(c: Contact): Uint8Array {
  if (!c.pskT) {
    try {
      c.pskT = hex(wake_tag_derive(unhex(c.psk!), TAG_LABEL).subarray(0, 4))
    } catch {
      return new Uint8Array(4) // Reads as "no key" at the peer; the next frame tries again.
    }
    state._mut++
  }
  return unhex(c.pskT)
}

/**
 * Marks a text that went out wrapped under a key the peer is not known to hold: it goes again once the keys match. One that was marked
 * on its way stays so: its key was replaced since.
 */
export function pskMisMark(c: Contact, m: Message, wrapped: boolean): void {
  if (wrapped && c.sync && c.psk && (m.pskMis || c.peerPskT !== hex(pskTag(c)))) m.pskMis = 1
  else delete m.pskMis
}

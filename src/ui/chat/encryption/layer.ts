/**
 * What a person decides about the protection of one chat: that the code was compared, and a secret of their own on top.
 * A read-only tab refuses both before anything changes: it could not keep them, and the writer would send without.
 */
import { hex, wipeBytes } from '../../../base/bytes.ts'
import { messageOf } from '../../../base/errors.ts'
import { markDirty } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { now } from '../../../base/time.ts'
import { pskChanged, pskTagCheck, retryLocked, sendPskSignal } from '../../../messaging/index.ts'
import { state } from '../../../state/state.ts'
import type { Contact, PeerKey } from '../../../state/types.ts'
import { addNote } from '../../../store/index.ts'
import { derivePsk, mayChange, noKeyWords, save } from '../../../vault/index.ts'
import { pskIsGenerated } from './secret.ts'

export type LayerState = 'off' | 'peer' | 'set' | 'confirmed'

export function layerState(c: Pick<Contact, 'psk' | 'pskOk' | 'peerPsk'>): LayerState {
  if (c.psk) return c.pskOk ? 'confirmed' : 'set'
  return c.peerPsk ? 'peer' : 'off'
}

export function toggleVerified(key: PeerKey): void {
  const c = state.contacts[key]
  if (!c || !mayChange()) return
  c.verified = c.verifiedManual = !c.verified
  addNote(key, c.verified ? 'sys.verifiedOn' : 'sys.verifiedOff')
  save('verified')
  markDirty('chat', 'contacts')
}

/** The secret counts as typed: both people must write it alike. Null, or why nothing was set; "" when that was said already. */
export async function setPsk(key: PeerKey, secret: string): Promise<string | null> {
  const c = state.contacts[key]
  if (!c || !mayChange()) return ''
  if (!secret) return t('enc.pskNeedSecret')
  try {
    const derived = await derivePsk(secret, state.mySign!, c.sign!)
    const psk = hex(derived)
    wipeBytes(derived)
    // Deleted while the key was derived, or another tab writes now.
    if (state.contacts[key] !== c || !mayChange()) return ''
    if (c.psk && c.psk !== psk) retire(c)
    c.psk = psk
    delete c.pskOk
    c.pskStrong = pskIsGenerated(secret)
    pskChanged(key)
    if (!c.pskStrong) addNote(key, 'sys.pskWeak')
    addNote(key, 'sys.pskOn')
    await layerChanged(key, 1)
    pskTagCheck(key)
    return null
  } catch (error) {
    const words = noKeyWords(error, '')
    return words ? t(words) : t('enc.pskErrPrefix') + messageOf(error)
  }
}

export async function clearPsk(key: PeerKey): Promise<void> {
  const c = state.contacts[key]
  if (!c || !mayChange()) return
  if (c.psk) retire(c)
  delete c.psk
  delete c.peerPsk
  delete c.pskOk
  pskChanged(key)
  addNote(key, 'sys.pskOff')
  await layerChanged(key, 0)
}

/** What is still on its way under the old key stays readable. */
function retire(c: Contact): void {
  c.lastPsk = c.psk!
  c.lastPskAt = now()
}

async function layerChanged(key: PeerKey, set: 0 | 1): Promise<void> {
  save('psk')
  markDirty('chat', 'contacts')
  void sendPskSignal(key, set)
  await retryLocked(key)
  markDirty('chat')
}

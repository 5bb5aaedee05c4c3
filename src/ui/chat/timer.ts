/** The chat's own timer: every text sent from here then disappears after it. The peer is told nothing but the texts' own times. */
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { TTL_KEYS, ttlShort } from '../../messaging/index.ts'
import { addNote } from '../../store/index.ts'
import { mayChange, save } from '../../vault/index.ts'
import { openChat } from './open-chat.ts'

/** The label of a timer code, "off" included. */
export const timerLabel = (code: number): string => ttlShort(code) || t('vttl.off')

/** For the open chat. */
export function setChatDisappear(code: number): void {
  const [key, c] = openChat()
  if (!c) return
  if (!mayChange()) return
  if (code === (c.disappearTtl ?? 0)) return
  c.disappearTtl = code
  if (TTL_KEYS[code]) addNote(key, 'sys.disappearOn', { ttl: { key: TTL_KEYS[code] } })
  else addNote(key, 'sys.disappearOff')
  save('timer')
  markDirty('chat', 'contacts')
}

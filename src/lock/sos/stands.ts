/** How the alert stands, in one line: on its row of the settings and in its sheet. */
import { t } from '../../base/text.ts'
import { DAY_MS, since } from '../../base/time.ts'
import { cardAt, isUntried, queueIn, sosLegacyState, sosTarget } from './address.ts'
import { sosAlertDead, sosRun, type Sos } from './record.ts'

/** Keys are changed every week, and eight earlier ones kept. */
const KEYS_LAST_MS = 8 * 7 * DAY_MS

export interface Stand {
  text: string
  tone: '' | 'good' | 'warn' | 'bad'
}

/** What the strip above the chats warns of; null while there is nothing to warn of. */
export type SosView = 'bare' | 'rebind' | 'stuck' | 'moved' | 'lost' | null

export function sosView(record: Sos | null): SosView {
  // A device that died in the middle of a change of keys.
  if (sosRun.keyErr) return 'lost'
  const state = sosLegacyState(record) ?? (isOutdated(record) ? 'rebind' : null)
  if (state !== 'rebind') sosRun.rebindErr = ''
  if (state === 'rebind' && sosRun.rebindErr) return 'stuck'
  return state ?? (record?.gone ? 'moved' : null)
}

/** Nobody asked yet whether it would arrive, the contact has another queue now, or may have thrown away the keys that it was made for. */
function isOutdated(record: Sos | null): boolean {
  if (!record?.made) return false
  const card = cardAt(record.addr ?? '')
  return isUntried(record) || since(record.madeAt ?? 0) > KEYS_LAST_MS || (!!card && queueIn(sosTarget(card)) !== queueIn(record.made))
}

export function sosStand(record: Sos | null): Stand {
  if (sosRun.keyErr || record?.metaErr) return { text: t('sos.keyErr'), tone: 'bad' }
  if (!record) return { text: t('sos.notConfigured'), tone: '' }
  const view = sosView(record)
  if (view === 'bare') return { text: t('sos.legacyState'), tone: 'bad' }
  if (view === 'moved') return { text: t('sos.moved'), tone: 'warn' }
  if (view === 'stuck') return { text: `${t('sos.stuckState')} ${sosRun.rebindErr}`, tone: 'bad' }
  if (view || !record.alert || sosAlertDead(record.alert)) return { text: t('sos.pendingState'), tone: 'warn' }
  return { text: t('sos.configured'), tone: 'good' }
}

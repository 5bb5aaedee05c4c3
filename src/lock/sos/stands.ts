/** How the alert stands, in one line: on its row of the settings and in its sheet. */
import { t } from '../../base/text.ts'
import { sosLegacyState } from './address.ts'
import { sosAlertDead, sosRun, type Sos } from './record.ts'

export interface Stand {
  text: string
  tone: '' | 'good' | 'warn' | 'bad'
}

/** What the strip above the chats warns of; null while there is nothing to warn of. */
export type SosView = 'bare' | 'rebind' | 'stuck' | 'lost' | null

export function sosView(record: Sos | null): SosView {
  // A device that died in the middle of a change of keys.
  if (sosRun.keyErr) return 'lost'
  const legacy = sosLegacyState(record)
  if (legacy !== 'rebind') sosRun.rebindErr = ''
  return legacy === 'rebind' && sosRun.rebindErr ? 'stuck' : legacy
}

export function sosStand(record: Sos | null): Stand {
  if (sosRun.keyErr || record?.metaErr) return { text: t('sos.keyErr'), tone: 'bad' }
  if (!record) return { text: t('sos.notConfigured'), tone: '' }
  const view = sosView(record)
  if (view === 'bare') return { text: t('sos.legacyState'), tone: 'bad' }
  if (view === 'stuck') return { text: `${t('sos.stuckState')} ${sosRun.rebindErr}`, tone: 'bad' }
  if (view || !record.alert || sosAlertDead(record.alert)) return { text: t('sos.pendingState'), tone: 'warn' }
  return { text: t('sos.configured'), tone: 'good' }
}

/** The strip above the chats that stays while no alert would arrive. */
import { lateRoom } from '../../base/late.ts'
import { t } from '../../base/text.ts'
import { el } from '../../kit/index.view.ts'
import { loadSos, sosRun } from './record.ts'
import { sosChanged } from './refresh.ts'
import { sosView } from './stands.ts'

const security = lateRoom(() => import('../security.view.ts'))

export function paintStrip(): void {
  const view = sosView(loadSos({ soft: true }))
  const strip = el('sosLegacyBar')!
  strip.hidden = !view
  if (!view) return
  strip.dataset.state = view
  el('sosLegacyText')!.textContent = view === 'lost' ? t('sos.keyErr').replace('⚠ ', '') : view === 'bare' ? t('sos.legacyBar')
    : view === 'rebind' ? t('sos.pendingBar') : view === 'moved' ? t('sos.moved') : `${t('sos.stuckBar')} ${sosRun.rebindErr}.`
}

/** Whether the settings' own list has to warn. */
export function sosTrouble(): boolean {
  const view = sosView(loadSos({ soft: true }))
  return !!view && view !== 'rebind' && view !== 'moved'
}

export function wireStrip(): void {
  el('sosLegacyBar')?.addEventListener('click', () => void security.enter((room) => room.openSosModal()))
  sosChanged.on(paintStrip)
  paintStrip()
}

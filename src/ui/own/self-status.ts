/** What the person lets their contacts see of them. It belongs to this device, and every open tab follows it. */
import { device } from '../../base/device.ts'
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { SELF_STATUS_KEY, statusChanged } from '../../messaging/index.ts'
import { state } from '../../state/state.ts'
import type { SelfStatus } from '../../state/types.ts'

export const presenceLabel = (): Record<SelfStatus, string> => ({
  online: t('presence.online'),
  away: t('presence.away'),
  dnd: t('presence.dnd'),
  invisible: t('presence.invisible'),
})

/** Before anything is sent: an invisible person must not be seen for the length of a start. */
export function loadSelfStatus(): void {
  const stored = device.get(SELF_STATUS_KEY)
  state.selfStatus = stored === 'away' || stored === 'dnd' || stored === 'invisible' ? stored : 'online'
}

/** The one writer of a choice. Also the status already set is told to everybody anew. */
export function setSelfStatus(status: SelfStatus): void {
  device.set(SELF_STATUS_KEY, status)
  follow(status)
}

/** Another tab chose: this one may be the one that sends, so it holds to it from now on. */
export function statusStored(): void {
  const before = state.selfStatus
  loadSelfStatus()
  if (state.selfStatus !== before) follow(state.selfStatus)
}

function follow(status: SelfStatus): void {
  state.selfStatus = status
  statusChanged()
  markDirty('contacts', 'chat')
}

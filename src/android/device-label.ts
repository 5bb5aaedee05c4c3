/** For the diagnosis: where the device secret lies, and what is not as it should be. */
import { t } from '../base/text.ts'
import { hasVault } from '../vault/index.ts'
import { dev, mayAskUnlocked, type DeviceWrap } from './device-secret.ts'

const STORE = 'IndexedDB'
/** Before this system the phone's software asks whether it is unlocked, not its chip. */
const SDK_CHIP_ASKS = 31

export function devLabel(): string {
  const { held } = dev
  if (!held) return '—'
  if (held.wrap === 'raw') return `${STORE} ${t('dev.rotates')}`
  if (held.wrap !== 'ks') return held.state || '—'
  const level = held.lvl === 'sw' ? t('dev.software') : held.lvl || '?'
  const better = held.hasSb && held.lvl !== 'strongbox' ? ` ${t('dev.hasStrongBox')}` : ''
  return [`Keystore ${level}${better}`, unlockedOnly(held), held.raw && t('dev.copyIn', { store: STORE })].filter(Boolean).join(' · ')
}

function unlockedOnly(held: DeviceWrap): string {
  if (held.udr) return held.sdk > 0 && held.sdk < SDK_CHIP_ASKS ? t('dev.udrSoftware') : 'UDR'
  return t(hasVault() ? 'dev.noUdrPassword' : !mayAskUnlocked(held) ? 'dev.noUdrOld' : held.canUdr ? 'dev.noUdrSoon' : 'dev.noUdrOpen')
}

/** Whether files that arrive are fetched without a tap. Kept at once, for this device. */
import { device } from '../../base/device.ts'
import { markDirty } from '../../base/screens.ts'
import { autoLoadMedia } from '../../net/index.ts'
import { check, control } from './switches.view.ts'

export function syncTransfers(): void {
  check('autoLoadMediaToggle', autoLoadMedia())
}

const isOn = ({ target }: Event): boolean => (target as HTMLInputElement).checked

export function wireTransfers(): void {
  control('autoLoadMediaToggle')?.addEventListener('change', (event) => {
    device.turn('zelna_autoload_media', isOn(event))
    // The open chat shows its pictures at once.
    markDirty('chat')
  })
}

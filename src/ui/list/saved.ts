/** The row of the chat with oneself can be folded to a slim bar: a choice of this device. */
import { device } from '../../base/device.ts'

const SAVED_HIDDEN = 'zelna_saved_hidden'

export const savedHidden = (): boolean => device.isOn(SAVED_HIDDEN)

export function setSavedHidden(on: boolean): void {
  if (on) device.set(SAVED_HIDDEN, '1')
  else device.remove(SAVED_HIDDEN)
}

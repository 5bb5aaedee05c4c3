/** Which of the two recorders stands beside the composer. */
import { device } from '../../base/device.ts'
import { signal } from '../../base/signal.ts'

export type RecordingKind = 'voice' | 'circle'
const KIND_KEY = 'zelna_rec_kind'

export const recKindChanged = signal()

/** `allowed`: whether this client offers the camera at all. */
export const recKind = (allowed: boolean): RecordingKind => (allowed && device.get(KIND_KEY) === 'circle' ? 'circle' : 'voice')

export function toggleRecKind(allowed: boolean): void {
  device.set(KIND_KEY, allowed && recKind(true) === 'voice' ? 'circle' : 'voice')
  recKindChanged.emit()
}

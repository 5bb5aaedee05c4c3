import { signal } from '../base/signal.ts'
import { pauseVoicePlayback } from './playing/player.ts'
import { pauseVoiceRec } from './recording/record.ts'

/** Whatever else sounds or listens stands still, too. */
export const callBegins = signal()

/** Before a call starts or rings: whatever plays or is recorded stands still, and goes on by hand. */
export function voicePauseForCall(): void {
  pauseVoiceRec()
  pauseVoicePlayback()
  callBegins.emit()
}

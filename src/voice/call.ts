import { pauseVoicePlayback } from './playing/player.ts'
import { pauseVoiceRec } from './recording/record.ts'

/** Before a call starts or rings: whatever plays or is recorded stands still, and goes on by hand. */
export function voicePauseForCall(): void {
  pauseVoiceRec()
  pauseVoicePlayback()
}

/** The screens of voice notes. */
import { wireCards } from './playing/card.view.ts'
import { followLockScreen } from './playing/lock-screen.ts'
import { paintMini, wireMini } from './playing/mini.view.ts'
import { plugSpeakers } from './playing/player.ts'
import { bufferSpeaker, elementSpeaker } from './playing/speakers.view.ts'
import { wireRecording } from './recording/sheet.view.ts'

export { voiceCard } from './playing/card.view.ts'
export { updateMiniPlayer } from './playing/mini.view.ts'
export { startVoiceRec } from './recording/sheet.view.ts'

export function wireVoice(): void {
  plugSpeakers({ element: elementSpeaker(), buffer: bufferSpeaker() })
  wireRecording()
  wireCards(paintMini)
  wireMini()
  followLockScreen()
}

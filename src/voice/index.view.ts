/** The screens of voice notes. */
import { lateRoom } from '../base/late.ts'
import { wireCards } from './playing/card.view.ts'
import { followLockScreen } from './playing/lock-screen.ts'
import { paintMini, wireMini } from './playing/mini.view.ts'
import { plugSpeakers } from './playing/player.ts'
import { bufferSpeaker, elementSpeaker } from './playing/speakers.view.ts'

export { voiceCard } from './playing/card.view.ts'
export { updateMiniPlayer } from './playing/mini.view.ts'

const recorder = lateRoom(() => import('./recording/sheet.view.ts'))
export const startVoiceRec = (): Promise<void> => recorder.enter((room) => room.startVoiceRec())

export function wireVoice(): void {
  plugSpeakers({ element: elementSpeaker(), buffer: bufferSpeaker() })
  wireCards(paintMini)
  wireMini()
  followLockScreen()
}

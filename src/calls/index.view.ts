/** The screen and the sound of calls. `src/app` wires them once. */
import { plugCalls } from './ports.ts'
import { realSound } from './sound.ts'
import { ring } from './tones.ts'

export { callOverlayOpen, endCallOnLeave, leaveCallScreen, wireCalls } from './screen.view.ts'

export const plugCallSound = (): void => plugCalls({ ...realSound, ring })

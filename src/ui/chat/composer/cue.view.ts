import { playSentSound, vibrateTick } from '../../../kit/index.ts'
import { follow } from '../log/place.view.ts'

/** Whoever writes looks at the newest messages again. */
export function sentCue(): void {
  follow()
  playSentSound()
  vibrateTick()
}

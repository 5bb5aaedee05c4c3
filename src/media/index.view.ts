/** What of pictures and videos needs the page. */
import type { MediaPorts } from './ports.ts'
import { askRisk } from './risk/dialog.view.ts'
import { vidProbe } from './video/probe.view.ts'

export { wireFileRisk } from './risk/dialog.view.ts'
export { canSave, plugSaveRefusal, saveBytes, saveRefused } from './risk/save.view.ts'
export { saveFile } from './risk/stored.view.ts'
export { vidGrab, vidJpeg, vidProbeUrl } from './video/probe.view.ts'

export const realMedia: MediaPorts = {
  // Setting the width or height clears a canvas and resets its context, so both are given before
  // anyone draws; Object.assign hands back the same element, which isn't attached here.
  surface: (width, height) => Object.assign(document.createElement('canvas'), { width, height }),
  probe: vidProbe,
  askRisk,
}

/** Codes on the screen and before the camera. Reading them is loaded when somebody first wants it. */
import { uiAlert } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { sriImport } from '../base/verified.ts'
import { ensureQR } from './code.ts'

export { openCamera, stopCamera, watchCamera } from './camera.view.ts'
export {
  closeQrFullscreen, openQrFullscreen, qrPngBlob, qrPngCopy, qrPngDownload, qrPngFile, renderQrInto,
} from './draw.view.ts'
export { beginOpticalExport, stopOpticalExport } from './show.view.ts'
export { ensureQrDecoder, openPicture, readPicture } from './still.view.ts'

type Room = typeof import('./receive.view.ts')
let loading: Promise<Room> | undefined
function receiving(): Promise<Room> {
  loading ??= sriImport(() => import('./receive.view.ts'))
  loading.catch(() => { loading = undefined })
  return loading
}

/** Ahead of the first use: codes are for when there is no network. */
export async function warmCodes(): Promise<void> {
  await Promise.allSettled([ensureQR(), receiving()])
}

/** Opens the camera for a stream of codes. `finish` gets the payload only when it is whole; `titleKey` says what is expected. */
export async function startOpticalImport(finish: (payload: Uint8Array) => unknown, titleKey: string): Promise<void> {
  const room = await receiving().catch(() => undefined)
  if (room) await room.startOpticalImport(finish, titleKey)
  else await uiAlert(t('scan.decoderFail'))
}

/** Codes on the screen and before the camera. Reading them is loaded when somebody first wants it. */
import { lateRoom } from '../base/late.ts'
import { ensureQR } from './code.ts'

export { openCamera, stopCamera, watchCamera } from './camera.view.ts'
export {
  closeQrFullscreen, openQrFullscreen, qrPngBlob, qrPngCopy, qrPngDownload, qrPngFile, renderQrInto,
} from './draw.view.ts'
export { ensureQrDecoder, openPicture, readPicture } from './still.view.ts'

const streams = lateRoom(() => import('./streams.view.ts'))

/** Ahead of the first use: codes are for when there is no network. True once they can be shown and read. */
export const warmCodes = async (): Promise<boolean> =>
  (await Promise.all([ensureQR(), streams.load().then(() => true, () => false)])).every(Boolean)

/** Opens the sheet and lets the codes run on its canvas. */
export const beginOpticalExport = (payload: Uint8Array, sheet: string): Promise<void> =>
  streams.enter((room) => room.beginOpticalExport(payload, sheet), 'qr.rendererFail')
export const stopOpticalExport = (): void => streams.room?.stopOpticalExport()

/** Opens the camera for a stream of codes. `finish` gets the payload only when it is whole; `titleKey` says what is expected. */
export const startOpticalImport = (finish: (payload: Uint8Array) => unknown, titleKey: string): Promise<void> =>
  streams.enter((room) => room.startOpticalImport(finish, titleKey), 'scan.decoderFail')

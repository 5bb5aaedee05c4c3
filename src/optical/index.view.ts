export {
  closeQrFullscreen, openQrFullscreen, qrCanvas, qrPngBlob, qrPngCopy, qrPngDownload, qrPngFile, renderQrInto, renderQrToCanvas,
} from './draw.view.ts'
export { openPicture, readPicture } from './still.view.ts'

/** What only a browser can do with pictures and videos: record, draw, decode. */
import * as media from '../../src/media/index.ts'
import { realMedia, wireFileRisk } from '../../src/media/index.view.ts'

media.plugMedia(realMedia)

async function preparedRecording() {
  const canvas = Object.assign(document.createElement('canvas'), { width: 320, height: 180 })
  const pen = canvas.getContext('2d')!
  const recorder = new MediaRecorder(canvas.captureStream(25), { mimeType: 'video/webm;codecs=vp8' })
  const pieces: Blob[] = []
  recorder.ondataavailable = ({ data }) => pieces.push(data)
  const stopped = new Promise((resolve) => { recorder.onstop = resolve })
  recorder.start()
  for (let i = 0; i < 30; i++) {
    pen.fillStyle = `hsl(${i * 12} 90% 60%)`
    pen.fillRect(0, 0, 320, 180)
    await new Promise((resolve) => { setTimeout(resolve, 40) })
  }
  recorder.stop()
  await stopped
  const result = await media.vidPrepare(new Blob(pieces), 'video/webm')
  if (!result?.ok) return result
  return { ...result.meta, poster: media.VID_PREPARED.get(result.file)?.jpeg, clean: await media.isVideoMetadataFree(result.file) }
}

/** Red on its left half, and as a phone writes it that was held upright: lying, with a note to turn it. */
async function photos(): Promise<{ plain: Blob; turned: Blob }> {
  const canvas = new OffscreenCanvas(300, 200)
  const pen = canvas.getContext('2d')!
  pen.fillStyle = 'red'
  pen.fillRect(0, 0, 150, 200)
  const plain = await canvas.convertToBlob({ type: 'image/jpeg' })
  const note = '\xff\xe1\0\x22Exif\0\0MM\0*\0\0\0\x08\0\x01\x01\x12\0\x03\0\0\0\x01\0\x06\0\0\0\0\0\0'
  const turned = new Blob([plain.slice(0, 2), Uint8Array.from(note, (letter) => letter.charCodeAt(0)), plain.slice(2)], { type: 'image/jpeg' })
  return { plain, turned }
}

async function sentPhotos() {
  const { plain, turned } = await photos()
  const sent = (await media.compressImage(turned))!
  const picture = await createImageBitmap(new Blob([sent.bytes as BlobPart]))
  const look = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!
  look.drawImage(picture, 0, 0)
  const isRed = (x: number, y: number): boolean => look.getImageData(x, y, 1, 1).data[1]! < 100 && look.getImageData(x, y, 1, 1).data[0]! > 200
  return {
    upright: await media.compressImage(plain) ?? 'left alone',
    turned: { clean: media.isMetadataFree(sent.bytes), w: sent.w, h: sent.h, red: [isRed(100, 50), isRed(100, 250)] },
  }
}

const tools = { preparedRecording, sentPhotos, confirmFileRisk: media.confirmFileRisk, wireFileRisk }
export type Tools = typeof tools
Object.assign(window, { tools })

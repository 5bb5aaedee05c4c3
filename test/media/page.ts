/** What only a browser can do with pictures and videos: record, draw, decode. */
import * as media from '../../src/media/index.ts'
import { realMedia, wireFileRisk } from '../../src/media/index.view.ts'
import { peMakeFile, peBake, peStripForFile } from '../../src/photos/edits/bake.ts'
import { peIsBaked } from '../../src/photos/edits/baked.ts'
import { peComposite } from '../../src/photos/edits/composite.ts'
import { peDecode } from '../../src/photos/edits/decode.ts'
import { peCommitOp } from '../../src/photos/edits/history.ts'
import { PE_WORK_LONG, PE_Q } from '../../src/photos/edits/limits.ts'
import { peNewPhoto } from '../../src/photos/edits/photo.ts'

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
  if (!result?.ok || 'sound' in result) return result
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
  const isRed = (x: number, y: number): boolean => look.getImageData(x, y, 1, 1).data[0]! > 200
  return {
    upright: await media.compressImage(plain) ?? 'left alone',
    turned: { clean: media.isMetadataFree(sent.bytes), w: sent.w, h: sent.h, red: [isRed(100, 50), isRed(100, 250)] },
  }
}

/** A red AVIF of 32 by 32 pixels, with the place where it was taken. */
const AVIF = `
  AAAAIGZ0eXBhdmlmAAAAAGF2aWZtaWYxbWlhZk1BMUIAAAE2bWV0YQAAAAAAAAAvaGRscgAAAAAAAAAAcGljdAAAAAAAAAAAAAAAAFBpY3R1cmVIYW5kbGVy
  AAAAAA5waXRtAAAAAAABAAAALGlsb2MAAAAARAAAAgABAAAAAQAAAgQAAAAcAAIAAAABAAABXgAAAKYAAAA9aWluZgAAAAAAAgAAABppbmZlAgAAAAABAABh
  djAxQ29sb3IAAAAAFWluZmUCAAABAAIAAEV4aWYAAAAAGmlyZWYAAAAAAAAADmNkc2MAAgABAAEAAABqaXBycAAAAEtpcGNvAAAAFGlzcGUAAAAAAAAAIAAA
  ACAAAAAQcGl4aQAAAAADCAgIAAAADGF2MUOBAAwAAAAAE2NvbHJuY2x4AAIAAgACAAAAABdpcG1hAAAAAAAAAAEAAQQBAoMEAAAAym1kYXQAAAAGRXhpZgAA
  TU0AKgAAAAgABQEaAAUAAAABAAAASgEbAAUAAAABAAAAUgEoAAMAAAABAAIAAAITAAMAAAABAAEAAIglAAQAAAABAAAAWgAAAAAAAABIAAAAAQAAAEgAAAAB
  AAMAAAABAAAABAIDAAAAAQACAAAAAk4AAAAAAgAFAAAAAwAAAIQAAAAAAAAANAAAAAEAAAAeAAAAAQAAAAAAAAABCgYYET/2wCAyEhoAAABQAAAAAuXYNWxb
  FPsGbg==`

async function avifPhoto() {
  const file = new Blob([Uint8Array.from(atob(AVIF), (letter) => letter.charCodeAt(0))])
  const { bytes, w, h } = (await media.photoAsJpeg(file))!
  return { kind: media.imgKind(bytes), clean: media.isMetadataFree(bytes), w, h, other: await media.photoAsJpeg(new Blob(['GIF89a and more'])) ?? 'none' }
}

/** Black on white in lines of one pixel, made unreadable in its middle and marked on top. */
async function bakedPhoto() {
  const canvas = new OffscreenCanvas(1000, 600)
  const pen = canvas.getContext('2d')!
  pen.fillStyle = '#fff'
  pen.fillRect(0, 0, 1000, 600)
  pen.fillStyle = '#000'
  for (let x = 0; x < 1000; x += 3) pen.fillRect(x, 0, 1, 600)
  const p = peNewPhoto(new File([await canvas.convertToBlob({ type: 'image/png' })], 'IMG_2026.png'))
  await peDecode(p, PE_WORK_LONG)
  peCommitOp(p, { t: 'brush', c: '#30d158', w: 20, pts: [500, 300, 500, 300] })
  peCommitOp(p, { t: 'pix', w: 100, pts: [400, 300, 600, 300] })
  peCommitOp(p, { t: 'fill', x: 0, y: 0, w: 64, h: 64 })
  const { canvas: drawn } = peComposite(p, PE_Q.hd, true)
  const look = (drawn as OffscreenCanvas).getContext('2d')!
  const colors = (x: number, y: number, w: number, h: number): number =>
    new Set(new Uint32Array(look.getImageData(x, y, w, h).data.buffer)).size
  const notices = { hdNoticed: false, rawNoticed: false }
  const file = peMakeFile(await peBake(p, PE_Q.sd, 'group', notices, Infinity), 'jpeg', 1)
  return {
    // A block of 32 by 32 that the stroke touches with its very edge, one beside it, and one under the mark.
    block: colors(12 * 32, 8 * 32, 32, 32), beside: colors(5 * 32, 8 * 32, 32, 32), marked: colors(15 * 32, 9 * 32, 32, 32) > 1,
    black: [...look.getImageData(30, 30, 1, 1).data], name: file.name, isBaked: peIsBaked(file),
    asFile: await peStripForFile(p, 'group', notices, Infinity) ?? 'edited',
  }
}

async function uprightPhoto() {
  const { turned } = await photos()
  const p = peNewPhoto(new File([turned], 'x.bin'))
  const tile = await peDecode(p, 100)
  const untouched = p.crop === null && p.W === null
  await peDecode(p, PE_WORK_LONG)
  const look = new OffscreenCanvas(p.w, p.h).getContext('2d')!
  look.drawImage(p.W!, 0, 0)
  const { kind, srcW, srcH, crop } = p
  return { kind, srcW, srcH, crop, untouched, tile: [tile.w, tile.h], red: [50, 250].map((y) => look.getImageData(100, y, 1, 1).data[0]! > 200) }
}

const tools = { avifPhoto, bakedPhoto, uprightPhoto, preparedRecording, sentPhotos, confirmFileRisk: media.confirmFileRisk, wireFileRisk }
export type Tools = typeof tools
Object.assign(window, { tools })

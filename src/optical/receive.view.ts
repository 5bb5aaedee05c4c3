/** Reads a stream of codes from another screen: through the camera, or from pictures of it. */
import { bytesEq } from '../base/bytes.ts'
import { uiAlert } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, el, openModal, showText } from '../kit/index.view.ts'
import { openCamera, stopCamera, watchCamera } from './camera.view.ts'
import { sha256First8 } from './digest.ts'
import { Decoder } from './fountain/decoder.ts'
import { pixelsOf } from './pixels.ts'
import { ports } from './ports.ts'
import { decodeQRBinary } from './read.ts'
import { openPicture, readPicture } from './still.view.ts'

type Finish = (payload: Uint8Array) => unknown
/** So long somebody may look for the other screen, or lose it. */
const PATIENCE_MS = 180_000
let locks = (): void => {}
function keepOpen(): void {
  const before = locks
  locks = ports.keepOpen(PATIENCE_MS)
  before()
}

let running: { decoder: Decoder; finish: Finish; choosing?: boolean } | undefined

function closeOpticalImport(): void {
  stopCamera()
  running = undefined
  closeModal('mImportCam')
  locks()
}

/** `finish` gets the payload only once it is whole and its digest is right. `titleKey` says what is expected. */
export async function startOpticalImport(finish: Finish, titleKey: string): Promise<void> {
  wire()
  const stream = await openCamera()
  if (stream === 'late') return
  running = { decoder: new Decoder(), finish }
  keepOpen()
  showText(el('imTitle')!, titleKey)
  el('mImportCam')!.classList.toggle('blind', !stream)
  say(stream ? t('ox.assembling', { p: 0 }) : t('ox.cameraUnavail'))
  openModal('mImportCam')
  if (stream) watchCamera(stream, el<HTMLVideoElement>('imVideo')!, lookAt)
  else oxFilePick()
}

function say(text: string): void {
  el('imProgTxt')!.textContent = text
  el<HTMLProgressElement>('imProg')!.value = running?.decoder.progress() ?? 0
}

const percent = (): number => Math.round((running?.decoder.progress() ?? 0) * 100)

/** True when there is nothing left to look for. */
function take(frame: Uint8Array): boolean {
  const had = running?.decoder.progress()
  const whole = running?.decoder.push(frame) ?? true
  if (running?.decoder.progress() !== had) keepOpen()
  say(t('ox.assembling', { p: percent() }))
  if (whole && running) void finishImport(running)
  return whole
}

async function finishImport({ decoder, finish }: NonNullable<typeof running>): Promise<void> {
  closeOpticalImport()
  const payload = decoder.assemble()
  if (!payload) return uiAlert(t('ox.notDone'))
  if (!bytesEq(await sha256First8(payload), decoder.hash)) return uiAlert(t('ox.integrity'))
  await finish(payload)
}

const canvas = document.createElement('canvas')

/** As large as the camera gives it: a code of a hundred squares has none to lose. */
function lookAt(video: HTMLVideoElement): boolean {
  if (canvas.width !== video.videoWidth) canvas.width = video.videoWidth
  if (canvas.height !== video.videoHeight) canvas.height = video.videoHeight
  canvas.getContext('2d', { willReadFrequently: true })?.drawImage(video, 0, 0)
  const pixels = pixelsOf(canvas)
  const frame = pixels && decodeQRBinary(pixels)
  return frame ? take(frame) : !running
}

// ── Pictures of the screen ───────────────────────────────────────────────────────────────────────────────────────

/** The same picture may be chosen twice in a row. */
function oxFilePick(): void {
  const picker = el<HTMLInputElement>('oxFile')!
  picker.value = ''
  if (running) running.choosing = true
  picker.click()
}

async function scanImageFileOptical(file: File): Promise<void> {
  const mine = running
  if (!mine) return
  mine.choosing = false
  const picture = await openPicture(file)
  const frame = picture && await readPicture(picture, 'bin')
  if (running !== mine) return
  if (!picture) say(t('scan.readFail'))
  else if (!(frame instanceof Uint8Array)) say(t('scan.noQr'))
  else if (!take(frame)) say(t('ox.partialFrame', { p: percent() }))
}

let wired = false

function wire(): void {
  if (wired) return
  wired = true
  el('imCancel')!.addEventListener('click', closeOpticalImport)
  el('imFromFile')!.addEventListener('click', oxFilePick)
  const picker = el<HTMLInputElement>('oxFile')!
  picker.addEventListener('cancel', () => { if (running) running.choosing = false })
  picker.addEventListener('change', () => {
    const [file] = picker.files ?? []
    if (file) void scanImageFileOptical(file)
  })
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden || !running) return
    // A phone hides the page while somebody chooses a picture: what was read so far must still be there afterwards.
    if (running.choosing) stopCamera()
    else closeOpticalImport()
  })
}

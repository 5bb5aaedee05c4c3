/** A payload on the screen as endless codes, until somebody closes the sheet. One at a time. */
import { uiAlert } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, el, openModal } from '../kit/index.view.ts'
import { stopCamera } from './camera.view.ts'
import { ensureQR } from './code.ts'
import { sha256First8 } from './digest.ts'
import { renderQrToCanvas } from './draw.view.ts'
import { Encoder } from './fountain/encoder.ts'
import { FRAME_MS, streamSeconds } from './pace.ts'
import { ports } from './ports.ts'

/** A camera misses some codes, and its owner looks for the place to hold it. A forgotten device still locks. */
const TIMES = 3

let timer: ReturnType<typeof setInterval> | undefined
let locks = (): void => {}
/** Counts every end: a sheet may be closed before its first code is ready. */
let generation = 0

export function stopOpticalExport(): void {
  generation++
  clearInterval(timer)
  timer = undefined
  locks()
}

/** Opens the sheet and lets the codes run on its canvas; where none can be drawn it closes again and says why. */
export async function beginOpticalExport(payload: Uint8Array, sheet: string): Promise<void> {
  stopOpticalExport()
  const mine = generation
  openModal(sheet)
  const [hash, ready] = await Promise.all([sha256First8(payload), ensureQR()])
  if (mine !== generation) return undefined
  if (!ready) {
    closeModal(sheet)
    return uiAlert(t('qr.rendererFail'))
  }
  const encoder = new Encoder(payload, hash)
  const canvas = el(sheet)!.querySelector('canvas')!
  stopCamera()
  locks = ports.keepOpen(TIMES * streamSeconds(payload.length) * 1000)
  let next = 0
  const draw = (): void => {
    const frame = encoder.frame(next++)
    renderQrToCanvas(canvas, String.fromCharCode(...frame))
  }
  draw()
  timer = setInterval(draw, FRAME_MS)
  return undefined
}

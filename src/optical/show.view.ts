/** A payload on the screen as endless codes, until somebody closes the sheet. One at a time. */
import { uiAlert } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, el, openModal } from '../kit/index.view.ts'
import { stopCamera } from './camera.view.ts'
import { ensureQR } from './code.ts'
import { sha256First8 } from './digest.ts'
import { renderQrToCanvas } from './draw.view.ts'
import { Encoder } from './fountain/encoder.ts'
import { FRAME_MS } from './pace.ts'

let timer: ReturnType<typeof setInterval> | undefined
/** Counts every end: a sheet may be closed before its first code is ready. */
let generation = 0

export function stopOpticalExport(): void {
  generation++
  clearInterval(timer)
  timer = undefined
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
  let next = 0
  const draw = (): void => {
    const frame = encoder.frame(next++)
    renderQrToCanvas(canvas, String.fromCharCode(...frame))
  }
  draw()
  timer = setInterval(draw, FRAME_MS)
  return undefined
}

/** A payload on the screen as endless codes, until somebody closes the sheet. One at a time. */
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

/** Gives the number of blocks, which is how many codes a camera needs at least; nothing when no code can be drawn. */
export async function beginOpticalExport(payload: Uint8Array, canvas: HTMLCanvasElement): Promise<number | undefined> {
  stopOpticalExport()
  const mine = generation
  const [hash, ready] = await Promise.all([sha256First8(payload), ensureQR()])
  if (!ready) return undefined
  const encoder = new Encoder(payload, hash)
  if (mine !== generation) return encoder.K
  stopCamera()
  let next = 0
  const draw = (): void => {
    const frame = encoder.frame(next++)
    renderQrToCanvas(canvas, String.fromCharCode(...frame))
  }
  draw()
  timer = setInterval(draw, FRAME_MS)
  return encoder.K
}

/** Codes drawn and read back without a camera. */
import { bytesEq, gConcat } from '../base/bytes.ts'
import { messageOf } from '../base/errors.ts'
import { withTimeout } from '../base/time.ts'
import { sriImport, sriWorkerUrl } from '../base/verified.ts'
import { make } from '../kit/index.view.ts'
import { ensureQR, RIM } from './code.ts'
import { gunzipBytes, gzipBytes, sha256First8 } from './digest.ts'
import { lastSide, qrCanvas, renderQrToCanvas } from './draw.view.ts'
import { Decoder } from './fountain/decoder.ts'
import { Encoder } from './fountain/encoder.ts'
import { MAX_PAYLOAD } from './fountain/frame.ts'
import type { ImageAnswer } from './image.worker.ts'
import imageWorker from './image.worker.ts?worker&url'
import { qrFileDecodeViaWorker } from './still.view.ts'
// As a whole, or the build cuts this late file in two, and every page names one more.
import './streams.view.ts'

const START_MS = 8000
const SPREAD = 2_654_435_761

/** What no packing makes smaller. */
function noise(length: number): Uint8Array {
  // The length is the seed, so the same length gives the same bytes and a failed run can be
  // repeated.
  let a = Math.imul(length, SPREAD) >>> 0
  return Uint8Array.from({ length }, () => {
    a = (Math.imul(a, 1_664_525) + 1_013_904_223) >>> 0
    // The lowest bits of such a generator repeat after few steps, so the byte is taken from higher
    // up.
    return (a >>> 16) & 255
  })
}

export const open = {
  qrModules: () => Math.max(0, lastSide - 2 * RIM),
  /** Whether the reader starts on a thread of its own. */
  async qrWorkerProbe(): Promise<boolean | string> {
    let worker: Worker | undefined
    try {
      // Kept in the outer variable too, so that the finally block can end the thread whatever
      // happens in between.
      const running = worker = new Worker(await sriWorkerUrl(imageWorker), { type: 'module' })
      const answered = new Promise<boolean>((resolve) => {
        running.onmessage = ({ data }: MessageEvent<ImageAnswer>) => resolve(data.ok)
        running.onerror = () => resolve(false)
      })
      const bmp = await createImageBitmap(new ImageData(16, 16))
      // The bitmap is handed over, not copied, and cannot be used here afterwards. Both handlers
      // are set by now, so no answer is missed.
      running.postMessage({ bmp, want: 'text' }, [bmp])
      return await withTimeout(answered, START_MS, 'qr').catch(() => 'timeout')
    } catch (error) {
      return `ERR ${messageOf(error)}`
    } finally {
      worker?.terminate()
    }
  },
  async qrDecodeProbe(text: string) {
    if (!(await ensureQR())) return 'ERR no encoder'
    // Only level M is offered, so a text too long for it is reported and not drawn at a weaker
    // level.
    const canvas = qrCanvas(text, 8, ['M'])
    return canvas ? qrFileDecodeViaWorker(canvas, 'text') : 'ERR too long'
  },
  /** Whether a file that comes late is the one of this build. */
  sriImportProbe: () => sriImport(() => import('./streams.view.ts')).then(() => 'LOADED', (error: unknown) =>
    (messageOf(error).startsWith('SRI') ? 'REFUSED' : `ERR ${messageOf(error)}`)),
  async oxferSelfTest(n: number) {
    const bytes = noise(n)
    const packed = await gzipBytes(bytes)
    // Packed bytes travel only when they are fewer. The first byte of the payload says which kind
    // follows, 1 for packed, and the comparison at the end goes by it.
    const gz = !!packed && packed.length < bytes.length
    const payload = gConcat(Uint8Array.of(Number(gz)), gz ? packed : bytes)
    const encoder = new Encoder(payload, await sha256First8(payload))
    const decoder = new Decoder()
    let dropped = 0
    // Stops after three times K frames, or a decoder that never finishes would keep the loop going
    // for ever.
    for (let at = 0; at < 3 * encoder.K && !decoder.done; at++) {
      // About a third is lost.
      if ((Math.imul(at + 1, SPREAD) >>> 0) % 10 < 3) dropped++
      else decoder.push(encoder.frame(at))
    }
    const whole = decoder.assemble()
    if (!whole) return { ok: false }
    const body = whole.subarray(1)
    return { ok: bytesEq(whole[0] ? await gunzipBytes(body, MAX_PAYLOAD) : body, bytes), K: encoder.K, gz, dropped }
  },
  async oxferRenderScan() {
    const reader = await sriImport(() => import('./read.ts')).catch(() => undefined)
    if (!reader || !(await ensureQR())) return { ok: false, err: 'lib' }
    // 131 is odd, so 256 steps pass through every byte value once before they repeat: 7, 138, 13
    // and so on.
    const payload = Uint8Array.from({ length: 600 }, (_, at) => (at * 131 + 7) % 256)
    const frame = new Encoder(payload, await sha256First8(payload)).frame(3)
    const canvas = make('canvas')
    canvas.style.width = '400px'
    document.body.append(canvas)
    try {
      renderQrToCanvas(canvas, String.fromCharCode(...frame))
      // These are the pixels the canvas really holds, not the 400 of its style.
      const { width, height } = canvas
      const got = reader.decodeQRBinary(canvas.getContext('2d')!.getImageData(0, 0, width, height))
      return { ok: !!got && bytesEq(got, frame), got: got?.length ?? 0, want: frame.length }
    } finally {
      canvas.remove()
    }
  },
}

export const driven = {}

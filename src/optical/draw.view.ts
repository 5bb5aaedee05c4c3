/** Codes on the screen, and one as a picture to send. */
import { b64dec } from '../base/base64.ts'
import { t } from '../base/text.ts'
import { download, make } from '../kit/index.view.ts'
import { frameSquares, qrSquares, type Level, type Squares } from './code.ts'

/** Squares to a side of the last code, with its rim. */
export let lastSide = 0

function paint(canvas: HTMLCanvasElement, squares: Squares, scale: number): void {
  lastSide = squares.length
  canvas.width = canvas.height = squares.length * scale
  const context = canvas.getContext('2d')!
  context.fillStyle = '#fff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.fillStyle = '#000'
  squares.forEach((row, y) => row.forEach((dark, x) => { if (dark) context.fillRect(x * scale, y * scale, scale, scale) }))
}

/** `scale`: pixels to a square. Nothing when the text is too long for the levels, or before `ensureQR`. */
export function qrCanvas(text: string, scale: number, levels: readonly Level[] = ['H', 'M', 'L']): HTMLCanvasElement | undefined {
  const squares = qrSquares(text, levels)
  if (!squares) return undefined
  const canvas = document.createElement('canvas')
  paint(canvas, squares, scale)
  return canvas
}

/** Large squares first; a text that needs the last level gets smaller ones, so that the code still fits a phone. */
const STEPS: readonly [size: number, levels: readonly Level[]][] = [[4, ['H', 'M']], [3, ['L']]]

/** Fills the box with the code. False: the text is too long for any. */
export function renderQrInto(box: HTMLElement, text: string): boolean {
  // As many pixels as the screen has: a code that is scaled up blurs at its edges.
  const density = Math.ceil(devicePixelRatio || 1)
  for (const [size, levels] of STEPS) {
    const canvas = qrCanvas(text, size * density, levels)
    if (!canvas) continue
    canvas.style.width = `${canvas.width / density}px`
    canvas.setAttribute('role', 'img')
    canvas.dataset.i18nAria = 'qr.code'
    canvas.setAttribute('aria-label', t('qr.code'))
    box.replaceChildren(canvas)
    return true
  }
  return false
}

// ── One code over the whole window ───────────────────────────────────────────────────────────────────────────────

let full: { layer: HTMLElement; opener: Element | null } | undefined

export function openQrFullscreen(text: string): void {
  closeQrFullscreen()
  const layer = make('button', 'qrfull')
  layer.type = 'button'
  const code = make('span', 'qrcode')
  if (!text || !renderQrInto(code, text)) return
  layer.append(code, make('span', '', t('qr.tap_close')))
  layer.addEventListener('click', closeQrFullscreen)
  full = { layer, opener: document.activeElement }
  document.body.append(layer)
  layer.focus()
}

export function closeQrFullscreen(): void {
  if (!full) return
  const { layer, opener } = full
  full = undefined
  layer.remove()
  if (opener instanceof HTMLElement) opener.focus({ preventScroll: true })
}

// ── As a picture ─────────────────────────────────────────────────────────────────────────────────────────────────

const PNG_SCALE = 12
const PNG_NAME = 'zelna-qr.png'

/** Made in one go: sharing and copying must follow the tap at once, or the browser refuses them. */
export function qrPngBlob(text: string): Blob | undefined {
  const data = qrCanvas(text, PNG_SCALE)?.toDataURL('image/png').split(',')[1]
  return data ? new Blob([b64dec(data) as BlobPart], { type: 'image/png' }) : undefined
}

export const qrPngFile = (picture: Blob): File => new File([picture], PNG_NAME, { type: picture.type })

export const qrPngDownload = (picture: Blob): void => download(picture, PNG_NAME)

/** False where the clipboard takes no pictures. */
export async function qrPngCopy(picture: Blob): Promise<boolean> {
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': picture })])
    return true
  } catch {
    return false
  }
}

// ── Optical stream ───────────────────────────────────────────────────────────────────────────────────────────────

const FRAME_MAX_PX = 360
const FRAME_DEFAULT_PX = 320

/** Paints one frame, always at the same size. */
export function renderQrToCanvas(canvas: HTMLCanvasElement, frame: string): void {
  const squares = frameSquares(frame)
  const room = canvas.clientWidth ? Math.min(canvas.clientWidth, FRAME_MAX_PX) : FRAME_DEFAULT_PX
  paint(canvas, squares, Math.max(2, Math.floor(room / squares.length)))
}

/** The dialog in which a photo becomes the picture of a person: dragged and zoomed under a round lens. */
import { toast } from '../../base/screens.ts'
import { closeModal, el, openModal, showText } from '../../kit/index.view.ts'
import { t } from '../../base/text.ts'
import { avcEncode, avcFree, avcResample, safeCreateImageBitmap, type AvcResult } from '../../media/index.ts'
import { AVC_ZMAX, avcMoveZoom, avcPan, avcZoomAt, cropSquare, newCrop, type Crop, type Point } from './crop.ts'

/** About 32 MB of memory, whatever the photo. */
const AVC_PREV_PX = 8_000_000
/** The preview stays sharp up to this zoom. */
const SHARP_ZOOM = 2.5

/**
 * One open dialog. avatarCropDialog creates it, avcFinish ends it, and code that waits in between
 * compares its own copy with avcCur to learn whether it still counts.
 */
interface AvcSession {
  resolve: (result: AvcResult | null) => void
  bmp: ImageBitmap
  crop: Crop
  prev?: CanvasImageSource & { width: number; height: number }
  dpr: number
  /**
   * By pointer id, in stage coordinates. Cleared when the dialog turns busy, so a finger still
   * down moves nothing until it is set down anew.
   */
  pts: Map<number, Point>
  /** Where the fingers' middle was, and how far they were apart. */
  lm: Point
  ld: number
  raf: number
  busy: boolean
  ro: ResizeObserver
}

let avcCur: AvcSession | null = null
/** Of several photos chosen in a row the last one counts. */
let avcSeq = 0

const sheet = (): HTMLElement => el('mAvCrop')!
const stage = (): HTMLElement => el('avcStage')!
const canvas = (): HTMLCanvasElement => el<HTMLCanvasElement>('avcCanvas')!
const slider = (): HTMLInputElement => el<HTMLInputElement>('avcZoom')!
const button = (id: string): HTMLButtonElement => el<HTMLButtonElement>(id)!

/** The chosen square, or null: the person thought better of it, or the file is no picture. Then they were told. */
export async function avatarCropDialog(file: Blob): Promise<AvcResult | null> {
  // Raised before the wait: if a second photo is chosen while the first one decodes, the first
  // finds another number, closes its bitmap and answers null without a toast.
  const seq = ++avcSeq
  avcFinish(null)
  const bmp = await safeCreateImageBitmap(file)
  if (seq !== avcSeq || !bmp?.width || !bmp.height) {
    bmp?.close()
    if (seq === avcSeq) toast(t('img.procFail'))
    return null
  }
  return new Promise((resolve) => {
    avcCur = {
      resolve, bmp, crop: newCrop(bmp.width, bmp.height), dpr: 1, pts: new Map(), lm: { x: 0, y: 0 }, ld: 0, raf: 0, busy: false,
      ro: new ResizeObserver(avcMeasure),
    }
    // The buttons and the slider outlive a session. One left in the middle of encoding had them
    // disabled, and avcFinish takes back only the classes.
    avcBusy(false)
    openModal('mAvCrop')
    avcCur.ro.observe(stage())
    avcMeasure()
  })
}

/** Once a session: whoever waits gets an answer, however the dialog was left. */
function avcFinish(result: AvcResult | null): void {
  const s = avcCur
  if (!s) return
  // Cleared before the sheet closes: the class change wakes the observer in wire, whose
  // avcFinish(null) then finds no session and returns.
  avcCur = null
  s.ro.disconnect()
  cancelAnimationFrame(s.raf)
  closeModal('mAvCrop')
  sheet().classList.remove('avc-live', 'avc-busy')
  for (const surface of [canvas(), s.prev]) avcFree(surface)
  s.bmp.close()
  s.resolve(result)
}

// ── Showing ──────────────────────────────────────────────────────────────────────────────────────────────────────

function avcMeasure(): void {
  const s = avcCur
  const side = stage().clientWidth
  if (!s || s.crop.S === side) return
  s.crop.S = side
  s.dpr = Math.min(3, Math.max(1, devicePixelRatio || 1))
  // The stage measures 0 while it isn't laid out. The preview waits for a real width and is then
  // kept for the session, also when the stage changes its size.
  if (side) s.prev ??= previewOf(s)
  avcSched()
}

function previewOf({ bmp, crop, dpr }: AvcSession): NonNullable<AvcSession['prev']> {
  const { width, height } = bmp
  // The smallest of three limits. A stage of 300 at a ratio of 2 needs 300 × 2 × 2.5 = 1500 pixels
  // on the short side. For a photo of 4000 × 3000 that is 0.5, while the memory limit gives about
  // 0.82, so the preview is 2000 × 1500.
  const part = Math.min(1, (crop.S * dpr * SHARP_ZOOM) / Math.min(width, height), Math.sqrt(AVC_PREV_PX / (width * height)))
  if (part > 0.85) return bmp
  return avcResample(bmp, 0, 0, width, height, Math.max(1, Math.round(width * part)), Math.max(1, Math.round(height * part)))
}

function avcSched(): void {
  // Many moves between two frames share one drawing: while raf holds a number, no other frame is
  // requested. avcDraw sets it back to 0 first.
  if (avcCur) avcCur.raf ||= requestAnimationFrame(avcDraw)
}

function avcDraw(): void {
  const s = avcCur
  if (!s) return
  s.raf = 0
  if (!s.crop.S || !s.prev) return
  const screen = canvas()
  const wide = Math.max(1, Math.round(s.crop.S * s.dpr))
  if (screen.width !== wide) Object.assign(screen, { width: wide, height: wide })
  const pen = screen.getContext('2d')!
  pen.imageSmoothingQuality = 'high'
  pen.clearRect(0, 0, wide, wide)
  const { x, y, side } = cropSquare(s.crop)
  const [kx, ky] = [s.prev.width / s.crop.iw, s.prev.height / s.crop.ih]
  pen.drawImage(s.prev, x * kx, y * ky, side * kx, side * ky, 0, 0, wide, wide)
  paintZoom(s)
}

function paintZoom({ crop: { z }, busy }: AvcSession): void {
  slider().value = String(z)
  slider().style.setProperty('--share', String((z - 1) / (AVC_ZMAX - 1)))
  button('avcOut').disabled = busy || z <= 1.001
  button('avcIn').disabled = busy || z >= AVC_ZMAX - 0.001
}

function avcBusy(on: boolean): void {
  const s = avcCur
  if (!s) return
  s.busy = on
  if (on) s.pts.clear()
  sheet().classList.toggle('avc-busy', on)
  if (on) sheet().classList.remove('avc-live')
  sheet().setAttribute('aria-busy', String(on))
  for (const id of ['avcSet', 'avcCancel']) button(id).disabled = on
  slider().disabled = on
  showText(el('avcSetText')!, on ? 'av.processing' : 'av.set')
  paintZoom(s)
}

async function avcCommit(): Promise<void> {
  const s = avcCur
  if (!s || s.busy) return
  avcBusy(true)
  let trouble = 'av.tooBig'
  // The callback tells the encoder whether this session still stands. No result without an error
  // means too big; an error changes the message.
  const result = await avcEncode(s.bmp, cropSquare(s.crop), () => avcCur === s).catch(() => {
    trouble = 'img.procFail'
    return undefined
  })
  // Left while encoding: avcFinish has already answered null, and the dialog may belong to another
  // photo by now.
  if (avcCur !== s) return
  if (result) return avcFinish(result)
  // With less of the photo it may fit.
  avcBusy(false)
  toast(t(trouble))
  button('avcSet').focus()
}

// ── Moving ───────────────────────────────────────────────────────────────────────────────────────────────────────

/** The session, unless nothing may move now. */
const moving = (): AvcSession | undefined => (avcCur && !avcCur.busy ? avcCur : undefined)

/** On the stage, also while the dialog is still rising. */
function avcLocal({ crop }: AvcSession, { x, y }: Point): Point {
  const shown = stage().getBoundingClientRect()
  // The rectangle includes a running transform, crop.S doesn't. With a stage of 300 shown 270
  // wide, a finger 135 from the left edge is at 150.
  const scale = shown.width ? crop.S / shown.width : 1
  return { x: (x - shown.left) * scale, y: (y - shown.top) * scale }
}

/** The middle of two fingers and their distance; one finger is its own middle. */
function fingers(s: AvcSession): { middle: Point; apart: number } {
  // Without fingers the last middle stays. A third finger is ignored, as the map keeps the order
  // in which they came.
  const [a = s.lm, b] = [...s.pts.values()]
  if (!b) return { middle: a, apart: 0 }
  return { middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }, apart: Math.hypot(a.x - b.x, a.y - b.y) }
}

/**
 * Takes the present position as the start without moving anything. Needed whenever a finger comes
 * or goes: the middle jumps then, and the next move would drag the photo along.
 */
function avcRebase(s: AvcSession): void {
  const { middle, apart } = fingers(s)
  Object.assign(s, { lm: middle, ld: apart })
}

function avcGesture(s: AvcSession): void {
  const { middle, apart } = fingers(s)
  // Fingers that go from 100 to 150 apart at zoom 1.2 ask for 1.8. With one finger the distance is
  // 0 and the zoom stays.
  avcMoveZoom(s.crop, s.lm, middle, apart && s.ld ? (s.crop.z * apart) / s.ld : s.crop.z)
  Object.assign(s, { lm: middle, ld: apart })
  avcSched()
}

const centre = ({ crop: { S } }: AvcSession): Point => ({ x: S / 2, y: S / 2 })

function zoomTo(zoomOf: (zoom: number) => number, at?: Point): void {
  const s = moving()
  if (!s) return
  avcZoomAt(s.crop, at ? avcLocal(s, at) : centre(s), zoomOf(s.crop.z))
  avcSched()
}

const PAN = 12
const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-PAN, 0], ArrowRight: [PAN, 0], ArrowUp: [0, -PAN], ArrowDown: [0, PAN],
}

function avcKey(event: KeyboardEvent): void {
  const s = moving()
  const arrow = ARROWS[event.key]
  const step = '+='.includes(event.key) ? 0.25 : '-_'.includes(event.key) ? -0.25 : 0
  if (!s || (!arrow && !step)) return
  event.preventDefault()
  if (!arrow) return zoomTo((zoom) => zoom + step)
  const far = event.shiftKey ? 4 : 1
  avcPan(s.crop, arrow[0] * far, arrow[1] * far)
  avcSched()
}

function avcWheel(event: WheelEvent): void {
  event.preventDefault()
  // Wheels count in pixels, lines or pages. Three lines down are 48, which takes the zoom times
  // about 0.92; the cap keeps one event without Ctrl between about 0.58 and 1.72.
  const unit = [1, 16, 400][event.deltaMode] ?? 1
  const delta = Math.max(-300, Math.min(300, event.deltaY * unit))
  // Two fingers on a trackpad come as a wheel with Ctrl.
  zoomTo((zoom) => zoom * Math.exp(-delta * (event.ctrlKey ? 0.01 : 0.0018)), event)
}

export function wire(): void {
  const area = stage()
  area.addEventListener('pointerdown', (event) => {
    const s = moving()
    if (!s || (event.pointerType === 'mouse' && event.button)) return
    event.preventDefault()
    if (event.pointerType === 'mouse') area.focus()
    area.setPointerCapture(event.pointerId)
    s.pts.set(event.pointerId, avcLocal(s, event))
    avcRebase(s)
    sheet().classList.add('avc-live')
  })
  area.addEventListener('pointermove', (event) => {
    const s = moving()
    if (!s?.pts.has(event.pointerId)) return
    s.pts.set(event.pointerId, avcLocal(s, event))
    avcGesture(s)
  })
  for (const end of ['pointerup', 'pointercancel', 'lostpointercapture'] as const) {
    area.addEventListener(end, ({ pointerId }) => {
      // A release is followed by the loss of the capture: the second event finds the id gone and
      // stops here.
      if (!avcCur?.pts.delete(pointerId)) return
      avcRebase(avcCur)
      if (!avcCur.pts.size) sheet().classList.remove('avc-live')
    })
  }
  // The system's own pinch would scale the page.
  area.addEventListener('gesturestart', (event) => event.preventDefault())
  // Not passive, or the browser ignores preventDefault in avcWheel and scrolls or zooms the page.
  area.addEventListener('wheel', avcWheel, { passive: false })
  area.addEventListener('dblclick', (event) => zoomTo((zoom) => (zoom < 1.9 ? 2 : 1), event))
  area.addEventListener('keydown', avcKey)
  slider().addEventListener('input', () => zoomTo(() => Number(slider().value)))
  button('avcOut').addEventListener('click', () => zoomTo((zoom) => zoom - 0.5))
  button('avcIn').addEventListener('click', () => zoomTo((zoom) => zoom + 0.5))
  button('avcSet').addEventListener('click', () => void avcCommit())
  // Cancel, Escape, a press beside it, a lock: all of them only close the sheet.
  new MutationObserver(() => {
    // This runs also when avc-live or avc-busy changes, hence the look at show.
    if (!sheet().classList.contains('show')) avcFinish(null)
  }).observe(sheet(), { attributeFilter: ['class'] })
}

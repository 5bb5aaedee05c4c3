/**
 * Beside a picture that does not fill the screen stands no black but its own tones, soft and dark. They are made once for
 * each picture and opening, on a few hundred points, and then only stretched: nothing runs while one looks.
 */
import { isStill, make } from '../../kit/index.view.ts'
import type { GalleryItem } from '../items.ts'
import { video } from '../ports.ts'
import { bake, meanLight, vambDims, veilOf } from './bake.ts'
import { decodeHere, POINTS_MAX, vambViaWorker, vambWorkerEnd, workerState } from './decode.view.ts'

/** A decoder works at full size before it reduces. */
const VAMB_PX = 4096 * 4096
const DECODED_SIDE = 64
const SIZE_WAIT_MS = 10_000
const FADE_MS = 220
const CACHE_MAX = 64

interface Baked {
  pixels: ImageData
  w: number
  h: number
}
interface Source {
  /** '' while there is nothing to show yet. */
  key: string
  url?: string
  placeholder?: boolean
  /** A sharper picture may still come for this file. */
  fid?: string | null
}

const fresh = () => ({
  root: null as HTMLElement | null,
  /** One is seen; the other takes the next picture. */
  layers: [] as HTMLCanvasElement[],
  scratch: [] as HTMLCanvasElement[],
  top: 0,
  key: '',
  item: null as GalleryItem | null,
  want: null as Source | null,
  fade: null as Animation | null,
  /** Ends the wait for a picture's size. */
  wake: null as (() => void) | null,
  /** Null: this one has no backdrop. */
  cache: new Map<string, Baked | null>(),
})
let VAMB = fresh()

/** Where a picture came from (its placeholder, the other thread, this one, nowhere: its size is unknown or too large) and what it took. */
interface Build {
  via: 't' | 'w' | 'm' | 'nosize' | 'big'
  ms: number
  main: number
  px?: number
  w?: number
  h?: number
  y?: number
  b?: number
}
/** Since the page began. */
export let hadBackdrop = false
/** The last ones, for the diagnosis. */
const NOTED = 64
const builds: Build[] = []
const paints: number[] = []
function note<Item>(list: Item[], item: Item): void {
  list.push(item)
  if (list.length > NOTED) list.shift()
}
const round = (value: number, places: number): number => Number(value.toFixed(places))

/** The opening that a build belongs to, while it runs. */
let job: typeof VAMB | null = null

const wishes = ['(prefers-reduced-transparency: reduce)', '(forced-colors: active)', '(prefers-contrast: more)']
const isUnwanted = (): boolean => document.body.classList.contains('lowpower') || wishes.some((query) => matchMedia(query).matches)

export function vambOpen(viewer: HTMLElement, item: GalleryItem | null): void {
  vambClose()
  if (isUnwanted()) return
  const root = make('div', 'lbambient')
  root.setAttribute('aria-hidden', 'true')
  const canvas = (): HTMLCanvasElement => Object.assign(make('canvas'), { width: 1, height: 1 })
  Object.assign(VAMB, { root, layers: [canvas(), canvas()], scratch: [canvas(), canvas(), canvas()] })
  root.append(...VAMB.layers)
  viewer.prepend(root)
  hadBackdrop = true
  if (item) vambShow(item)
}

/** Nothing of a picture outlives the viewer. */
export function vambClose(): void {
  const { wake } = VAMB
  VAMB = fresh()
  wake?.()
  vambWorkerEnd()
}

function vambSrc(item: GalleryItem): Source | null {
  // Of the web nothing is fetched for this.
  if (!item.type) return item.url.startsWith('blob:') ? { key: item.url, url: item.url } : null
  const fid = item.src.fid()
  const poster = fid && video.vidPosterSync(fid)
  if (poster) return { key: poster, url: poster }
  const th = item.src.th()
  const placeholder = th && video.vidThUrl(th)
  if (placeholder) return { key: placeholder, url: placeholder, placeholder: true, fid }
  return fid ? { key: '', fid } : null
}

export function vambShow(item: GalleryItem): void {
  const mine = VAMB
  if (!mine.root) return
  mine.item = item
  const source = vambSrc(item)
  if (source?.fid) {
    void video.vidPosterUrl(source.fid).then((url) => {
      if (url && mine === VAMB && mine.item === item) vambShow(item)
    }, () => {})
  }
  const key = source?.key ?? ''
  if (key === mine.key) return
  mine.key = key
  mine.want = null
  if (!source || !key) return vambPaint(null)
  const known = mine.cache.get(key)
  if (known !== undefined) return vambPaint(known)
  mine.want = source
  // Out of the frame that opens the viewer or turns the page.
  setTimeout(() => void vambPump())
}

/** One at a time, always for the picture that the person rests on. */
async function vambPump(): Promise<void> {
  const mine = VAMB
  const source = mine.want
  if (job === mine || !source) return
  mine.want = null
  job = mine
  const made = await vambBuild(source, mine).catch(() => null)
  if (job === mine) job = null
  if (mine !== VAMB) return
  if (made !== 'later') {
    mine.cache.set(source.key, made)
    if (mine.cache.size > CACHE_MAX) mine.cache.delete(mine.cache.keys().next().value!)
  }
  if (mine.key === source.key) vambPaint(made === 'later' ? null : made)
  void vambPump()
}

async function vambBuild(source: Source, mine: typeof VAMB): Promise<Baked | null | 'later'> {
  const build: Build = { via: source.placeholder ? 't' : 'w', ms: 0, main: 0 }
  const begun = performance.now()
  try {
    return await vambMake(source, mine, build)
  } finally {
    build.ms = round(performance.now() - begun, 1)
    note(builds, build)
  }
}

async function vambMake({ url = '', placeholder }: Source, mine: typeof VAMB, build: Build): Promise<Baked | null | 'later'> {
  let small: ImageBitmap | null
  if (placeholder) {
    const image = new Image()
    image.src = url
    await image.decode()
    small = await createImageBitmap(image)
  } else {
    const size = await vambSize(url, mine)
    if (!size) {
      build.via = 'nosize'
      return 'later'
    }
    const [width, height] = size
    build.px = width * height
    if (build.px > VAMB_PX) build.via = 'big'
    if (build.px > VAMB_PX || mine !== VAMB) return null
    // Both sides, or a picture one pixel wide would grow to a huge one.
    const scale = DECODED_SIDE / Math.max(width, height)
    const side = (length: number): number => Math.max(1, Math.round(length * scale))
    const reply = await vambViaWorker(url, side(width), side(height))
    if (mine !== VAMB) return null
    if (reply === 'no worker') build.via = 'm'
    small = reply === 'no worker' ? await decodeHere(url, side(width), side(height)) : reply
  }
  if (!small) return null
  try {
    const { width, height } = small
    if (mine !== VAMB || !(width * height) || width * height > POINTS_MAX) return null
    const begun = performance.now()
    const [w, h] = vambDims(width, height)
    const context = vambCv(make('canvas'), w, h)
    context.imageSmoothingQuality = 'high'
    context.drawImage(small, 0, 0, w, h)
    const pixels = context.getImageData(0, 0, w, h)
    const light = meanLight(pixels.data)
    const veil = veilOf(light)
    const baked = new ImageData(bake(pixels.data, w, h, veil), w, h)
    Object.assign(build, { w, h, y: round(light, 3), b: round(veil, 3), main: round(performance.now() - begun, 1) })
    return { pixels: baked, w, h }
  } finally {
    small.close()
  }
}

/** As some picture on the screen already knows it: nothing is decoded to learn it. */
async function vambSize(url: string, mine: typeof VAMB): Promise<[number, number] | undefined> {
  const known = (): [number, number] | undefined => {
    const image = [...document.images].find(({ src, complete, naturalWidth, naturalHeight }) =>
      src === url && complete && naturalWidth * naturalHeight > 0)
    return image && [image.naturalWidth, image.naturalHeight]
  }
  const size = known()
  if (size) return size
  const loading = [...mine.root?.parentElement?.querySelectorAll('img') ?? []].find(({ src, complete }) => src === url && !complete)
  if (!loading) return undefined
  await new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, SIZE_WAIT_MS)
    mine.wake = () => {
      clearTimeout(timer)
      resolve()
    }
    for (const event of ['load', 'error']) loading.addEventListener(event, mine.wake, { once: true })
  })
  mine.wake = null
  return mine === VAMB ? known() : undefined
}

// ── On the screen ────────────────────────────────────────────────────────────────────────────────────────────────

/** The old layer stays under the new one until that is opaque: no dip to black between two pictures. */
function vambPaint(baked: Baked | null): void {
  const begun = performance.now()
  vambTurn(baked)
  note(paints, round(performance.now() - begun, 2))
}

function vambTurn(baked: Baked | null): void {
  const [a, b] = [VAMB.layers[VAMB.top], VAMB.layers[1 - VAMB.top]]
  if (!a || !b) return
  VAMB.fade?.finish()
  VAMB.fade = null
  b.classList.remove('on')
  if (!baked) {
    if (!a.classList.contains('on')) return
    a.classList.remove('on')
    VAMB.fade = vambFade(a, [1, 0])
    return
  }
  vambUp(baked, b)
  b.classList.add('on', 'top')
  a.classList.remove('top')
  VAMB.top = 1 - VAMB.top
  const fade = VAMB.fade = vambFade(b, [0, 1])
  if (!fade) return a.classList.remove('on')
  const mine = VAMB
  fade.onfinish = () => {
    if (mine.fade === fade) a.classList.remove('on')
  }
}

function vambFade(layer: HTMLElement, opacity: [number, number]): Animation | null {
  return isStill() ? null : layer.animate({ opacity }, { duration: FADE_MS, easing: 'ease' })
}

/** Doubled three times, each time softly: seen at any size it has no seams. */
function vambUp({ pixels, w, h }: Baked, layer: HTMLCanvasElement): void {
  const [first, ...larger] = VAMB.scratch as [HTMLCanvasElement, ...HTMLCanvasElement[]]
  vambCv(first, w, h).putImageData(pixels, 0, 0)
  let from = first
  let scale = 2
  for (const to of [...larger, layer]) {
    vambCv(to, w * scale, h * scale).drawImage(from, 0, 0, w * scale, h * scale)
    from = to
    scale *= 2
  }
}

/** In main memory: read and drawn in small pieces. */
function vambCv(canvas: HTMLCanvasElement, w: number, h: number): CanvasRenderingContext2D {
  if (canvas.width !== w) canvas.width = w
  if (canvas.height !== h) canvas.height = h
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.imageSmoothingEnabled = true
  context.imageSmoothingQuality = 'low'
  context.clearRect(0, 0, w, h)
  return context
}

/** For the diagnosis. */
export function vambDebug() {
  const { root, top, cache, layers } = VAMB
  return {
    on: !!root, top, job: !!job, cache: cache.size, worker: workerState(),
    layers: root && layers.map(({ classList, width: w, height: h }) => ({ on: classList.contains('on'), top: classList.contains('top'), w, h })),
    stat: [...builds], paint: [...paints],
  }
}

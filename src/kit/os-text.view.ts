/**
 * How large the system wants text to be. It has many sources, none reliable: the first that makes sense counts, and a bad
 * reading keeps the last good one. Nothing here throws, and nothing here changes a size.
 */
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { withTimeout } from '../base/time.ts'

export const FS_MIN = 0.85
export const FS_MAX = 2
const FS_NATIVE_MS = 1500
const SYSTEM_KEY = 'zelna_fs_os'

/** What is known of the system's text size. Replaced whole, never changed. */
export interface OsText {
  /** The system's factor; 1 while the engine zooms text itself, or when nothing is known. */
  readonly f: number
  readonly src: 'engine' | 'engine-pagezoom' | 'android' | 'windows' | 'env' | 'ios' | 'default' | 'cache' | 'none'
  /** The largest factor allowed beside the engine's own zoom. */
  readonly cap: number
  /** The engine's text zoom, while it zooms. */
  readonly k?: number
}

/** What a shell reports: untrusted until `fsOnNative` has looked at it. */
export interface NativeText {
  v?: number
  src?: string
  scale?: number
  body?: number
  /** False while the shell's engine still zooms text itself. */
  pinned?: boolean
}

/** The shells' side. `claim` asks the Android shell to leave text size to the page. */
export interface TextShell {
  android?: { claim?(): Promise<NativeText>; get?(): Promise<NativeText> }
  desktop?: { scale(): Promise<number>; onScale(listen: (scale: number) => void): Promise<unknown> }
}
let shell: TextShell = {}
let following = false
/** Its room is loaded after the first frame. */
export function plugTextShell(real: TextShell): void {
  shell = real
  if (following) followShell()
}

interface TextWindow {
  __zelnaOsText?: NativeText | undefined
  __zelnaOnOsText?: (value: NativeText) => void
}
const page = globalThis as unknown as TextWindow

export let fsOs: OsText = { f: 1, src: 'none', cap: FS_MAX }
let _fsKey = ''
let _fsOsSaved: string | null = null
let observer: ResizeObserver | undefined

/** Each code once per page: shown in the diagnostics panel. */
export const _fsDiag: { code: string; v: string }[] = []
export function a11yDiag(code: string, value?: unknown): void {
  if (_fsDiag.some((entry) => entry.code === code)) return
  const v = value === undefined || value === null ? '' : String(value).slice(0, 60)
  _fsDiag.push({ code, v })
  console.warn('[a11y]', code, v)
}

export const fsFin = (x: unknown, lo: number, hi: number): x is number => typeof x === 'number' && x >= lo && x <= hi
export const fsR2 = (x: number): number => Math.round(x * 100) / 100
const fsCapFor = (k: number): number => Math.max(FS_MIN, Math.min(FS_MAX, FS_MAX / k))
const fsZoomK = (k: unknown): k is number => fsFin(k, 0.25, 8) && Math.abs(k - 1) > 0.02
const fsKeyOf = (os: OsText): string => [os.f, os.src, os.cap].join('|')

// ── Measuring ────────────────────────────────────────────────────────────────────────────────────────────────────

export function fsK(): number {
  return fsZoomK(fsOs.k) ? fsOs.k : 1
}

/** Boxes whose sizes give the engine's zoom and the system's text size away. */
const BOXES = {
  fsPz: 'font-size:100px;width:1em',
  fsPenv: 'width:calc(100px * env(preferred-text-scale, 1))',
  fsPios: 'font:-apple-system-body;width:10em',
  fsPxxl: 'font-size:xx-large;width:10em',
}

function fsProbes(): HTMLElement | undefined {
  const old = document.getElementById('fsProbe')
  if (old?.isConnected && old.childElementCount === Object.keys(BOXES).length) return old
  if (!document.body) return undefined
  old?.remove()
  const probe = document.createElement('div')
  probe.id = 'fsProbe'
  probe.setAttribute('aria-hidden', 'true')
  probe.style.cssText = 'position:absolute;width:0;height:0;overflow:hidden;visibility:hidden;pointer-events:none;'
    + '--fs:1;--fs-display:1;--fs-icon:1'
  for (const [id, css] of Object.entries(BOXES)) {
    const box = document.createElement('div')
    box.id = id
    box.style.cssText = css
    probe.append(box)
    observer?.observe(box)
  }
  document.body.append(probe)
  return probe
}

export interface TextReadings {
  k: number
  env: number
  ios: number
  xxl: number
  /** The screen's width by the page's. */
  ratio: number
  coarse: boolean
  native: NativeText | undefined
}

function fsReadDom(): TextReadings {
  const width = (id: keyof typeof BOXES) => document.getElementById(id)?.getBoundingClientRect().width ?? NaN
  const apple = /iPhone|iPod|iPad/.test(navigator.userAgent) || (/Macintosh/.test(navigator.userAgent) && navigator.maxTouchPoints > 1)
  return {
    k: width('fsPz') / 100,
    env: width('fsPenv') / 100,
    ios: apple && CSS.supports('font', '-apple-system-body') ? width('fsPios') / 170 : NaN,
    xxl: width('fsPxxl') / 320,
    ratio: screen.width / innerWidth,
    coarse: matchMedia('(pointer: coarse)').matches,
    native: page.__zelnaOsText,
  }
}

/** The first source that makes sense; the last good reading when none does. */
export function resolveOsText(read: () => TextReadings = fsReadDom): OsText {
  try {
    if (!fsProbes()) return fsOs
    const { k, env, ios, xxl, ratio, coarse, native } = read()
    if (!fsFin(k, 0.25, 8)) {
      a11yDiag('fs-probe-unreadable', k)
      return fsOs
    }
    if (fsZoomK(k)) return { f: 1, src: 'engine', cap: fsCapFor(k), k }
    if (native) {
      if (fsFin(native.body, 0.5, 4)) return { f: native.body, src: native.src === 'windows' ? 'windows' : 'android', cap: FS_MAX }
      a11yDiag('fs-native-bad', native.body)
    }
    if (fsFin(env, 0.5, 4) && Math.abs(env - 1) > 0.01) {
      // On a touch screen the same factor may mean that the engine already zooms the whole page by it.
      if (coarse && Math.abs(ratio - env) < 0.05) return { f: 1, src: 'engine-pagezoom', cap: fsCapFor(env), k: env }
      return { f: env, src: 'env', cap: FS_MAX }
    }
    if (fsFin(ios, 0.5, 4)) return { f: ios, src: 'ios', cap: FS_MAX }
    if (fsFin(xxl, 0.5, 4)) return { f: xxl, src: 'default', cap: FS_MAX }
    a11yDiag('fs-no-source')
  } catch (error) {
    a11yDiag('fs-resolve-throw', messageOf(error))
  }
  return fsOs
}

function adopt(reading: OsText): void {
  fsOs = reading
  _fsKey = fsKeyOf(reading)
}

export function readOsText(read?: () => TextReadings): void {
  adopt(resolveOsText(read))
}

/** Finds what every notification missed. */
export function readMissed(): void {
  const reading = resolveOsText()
  if (fsKeyOf(reading) === _fsKey) return
  a11yDiag('fs-live-missed', reading.src)
  adopt(reading)
}

// ── From one run to the next ─────────────────────────────────────────────────────────────────────────────────────

/** For the first frame of the next start, also while a stop of the person's own hides the system's size. */
export function rememberReading(): void {
  const { src, f, k } = fsOs
  const reading = src.startsWith('engine') ? `e${fsR2(k ?? 1)}` : src !== 'cache' && src !== 'none' && fsFin(f, 0.5, 4) ? String(f) : null
  if (reading === null || reading === _fsOsSaved) return
  _fsOsSaved = reading
  device.set(SYSTEM_KEY, reading)
}

/** What the last run left behind, before anything can be measured. */
export function loadReading(): void {
  const cached = device.get(SYSTEM_KEY) ?? ''
  _fsOsSaved = cached || null
  const native = page.__zelnaOsText
  const zoom = native?.pinned === false ? native.scale : cached.startsWith('e') ? Number(cached.slice(1)) : NaN
  const factor = cached ? Number(cached) : NaN
  if (fsZoomK(zoom)) fsOs = { f: 1, src: 'cache', cap: fsCapFor(zoom), k: zoom }
  else fsOs = fsFin(factor, 0.5, 4) ? { f: factor, src: 'cache', cap: FS_MAX } : { f: 1, src: 'none', cap: FS_MAX }
}

// ── Following the system live ────────────────────────────────────────────────────────────────────────────────────

let changed: (reason: string) => void = () => {}

/** Where every report of a shell lands. */
function fsOnNative(value: NativeText | null | undefined, reason: string): boolean {
  if (!fsFin(value?.body, 0.5, 4)) {
    a11yDiag('fs-native-bad', value?.body)
    return false
  }
  page.__zelnaOsText = value!
  changed(reason)
  return true
}

function fsOnDesktop(scale: number, reason: string): void {
  fsOnNative({ v: 1, src: 'windows', scale, body: scale }, reason)
}

async function fsNativeGet(claim: boolean): Promise<void> {
  const { android, desktop } = shell
  if (android) {
    const method = claim && android.claim ? 'claim' : 'get'
    const ask = android[method]
    if (!ask) return
    try {
      fsOnNative(await withTimeout(ask.call(android), FS_NATIVE_MS), `native-${method}`)
    } catch (error) {
      a11yDiag(`fs-native-${method}`, messageOf(error))
      if (method === 'claim') await fsNativeGet(false)
    }
  } else if (desktop) {
    try {
      fsOnDesktop(await withTimeout(desktop.scale(), FS_NATIVE_MS), 'native-invoke')
    } catch (error) {
      a11yDiag('fs-native-get', messageOf(error))
    }
  }
}

/** Calls back whenever the size may have changed, for the life of the page. */
export function followOsText(listen: (reason: string) => void): void {
  changed = listen
  watchBoxes()
  for (const event of ['pageshow', 'focus', 'resize', 'orientationchange']) addEventListener(event, () => changed(event))
  // The desktop's own notice may be dead: coming back to the window asks again.
  addEventListener('focus', () => void (shell.desktop && !shell.android && fsNativeGet(false)))
  document.addEventListener('visibilitychange', () => {
    if (document.hidden) return
    changed('visible')
    void fsNativeGet(false)
  })
  page.__zelnaOnOsText = (value) => void fsOnNative(value, 'native-push')
  following = true
  followShell()
}

function followShell(): void {
  void fsNativeGet(true)
  shell.desktop?.onScale((scale) => fsOnDesktop(scale, 'native-event'))
    .catch((error: unknown) => a11yDiag('fs-native-listen', messageOf(error)))
}

function watchBoxes(): void {
  if (typeof ResizeObserver !== 'function') return a11yDiag('fs-no-ro')
  const seen = new WeakSet<Element>()
  observer = new ResizeObserver((entries) => {
    const moved = entries.filter(({ target }) => seen.has(target)).length > 0
    for (const { target } of entries) seen.add(target)
    if (moved) changed('ro')
  })
  for (const box of fsProbes()?.children ?? []) observer.observe(box)
}

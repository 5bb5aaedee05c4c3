/**
 * One number scales all text. It follows the system's text size unless the person picks a stop of their own, and only
 * this file writes it: the root's `--fs` and the classes `fs-l` and `fs-xl`, from which the styles derive every size.
 * What the system wants is read in os-text.view.ts. Nothing here throws.
 */
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import {
  a11yDiag, followOsText, FS_MAX, FS_MIN, fsFin, fsK, fsOs, fsR2, loadReading, readMissed, readOsText, rememberReading,
  type OsText, type TextReadings,
} from './os-text.view.ts'

const FS_POLL_MS = 5000
export const FS_DETENTS = [0.85, 1, 1.3, 1.6, 2] as const
export const FS_DETENT_KEYS = ['small', 'normal', 'large', 'xlarge', 'max'].map((name) => `set.ui.textSize_${name}`)

const USER_KEY = 'zelna_fs_user'
const APPLIED_KEY = 'zelna_fs_eff'
const LEGACY_KEY = 'zelna_textscale'

export interface TextScaleChange {
  fs: number
  os: number
  src: OsText['src']
  user: number | undefined
  reason: string
  /** The wanted size is larger than the engine's own zoom leaves room for. */
  capped: boolean
}

let _fsApplied = NaN
let frame: number | undefined
let started = false

/** One element in another size than the page, for a preview; without a factor it follows the page again. */
export function fsPreview(element: HTMLElement, factor?: number): void {
  for (const [name, share] of [['--fs', 1], ['--fs-display', 0.5], ['--fs-icon', 0.5]] as const) {
    if (factor === undefined) element.style.removeProperty(name)
    else element.style.setProperty(name, String(1 + (factor - 1) * share))
  }
}

/** The stop that the person chose, or nothing while the system's size is followed. */
export function fsUser(): number | undefined {
  const stored = device.get(USER_KEY)
  return stored === null ? undefined : FS_DETENTS.find((stop) => stop === Number(stored))
}

export function fsNow(): number {
  return fsFin(_fsApplied, FS_MIN, FS_MAX) ? _fsApplied : 1
}

/** The size that the person sees, the engine's own zoom included. */
export function fsTotal(): number {
  return fsNow() * fsK()
}

export function fsDetentIndex(factor: number): number {
  let nearest = 0
  FS_DETENTS.forEach((stop, at) => {
    if (Math.abs(stop - factor) < Math.abs(FS_DETENTS[nearest]! - factor)) nearest = at
  })
  return nearest
}

/** A stop, or anything else for "as the system". */
export function fsSetUser(value: unknown): boolean {
  const stop = FS_DETENTS.find((known) => known === value)
  if (stop === undefined) device.remove(USER_KEY)
  else device.set(USER_KEY, String(stop))
  return applyTextScale(stop === undefined ? 'system' : 'slider')
}

/** Writes the factor when it moved. Cheap: reads no probe. */
export function applyTextScale(reason = ''): boolean {
  const root = document.documentElement
  try {
    const want = fsUser() ?? fsOs.f
    const cap = fsFin(fsOs.cap, FS_MIN, FS_MAX) ? fsOs.cap : FS_MAX
    let fs = fsR2(want)
    if (!fsFin(fs, 0.01, 100)) {
      a11yDiag('fs-nan', want)
      fs = 1
    }
    fs = fsR2(Math.min(cap, Math.max(FS_MIN, fs)))
    rememberReading()
    if (fs === _fsApplied) return false

    paint(fs)
    // Text that came out absurd would lock the person out of the very setting that mends it.
    const size = document.body ? parseFloat(getComputedStyle(document.body).fontSize) : NaN
    if (document.body && !fsFin(size, 8, 14.5 * 2 * Math.max(1, fsOs.k ?? 1) * 1.25 + 1)) {
      paint(undefined)
      _fsApplied = 1
      device.remove(APPLIED_KEY)
      a11yDiag('fs-sentinel', fs)
      return false
    }
    _fsApplied = fs
    device.set(APPLIED_KEY, String(fs))
    const detail: TextScaleChange = {
      fs, os: fsOs.f, src: fsOs.src, user: fsUser(), reason, capped: fsFin(want, 0.01, 100) && want - fs > 0.005,
    }
    dispatchEvent(new CustomEvent('zelna:fs', { detail }))
    return true
  } catch (error) {
    paint(undefined)
    _fsApplied = NaN
    a11yDiag('fs-throw', messageOf(error))
    return false
  }

  function paint(fs: number | undefined): void {
    if (fs === undefined) root.style.removeProperty('--fs')
    else root.style.setProperty('--fs', String(fs))
    root.classList.toggle('fs-l', (fs ?? 1) >= 1.3)
    root.classList.toggle('fs-xl', (fs ?? 1) >= 1.6)
  }
}

export function fsResolveApply(reason: string, read?: () => TextReadings): void {
  readOsText(read)
  applyTextScale(reason)
}

/** At most one reading a frame, whoever asks. */
function fsRefresh(reason: string): void {
  if (frame !== undefined) return
  try {
    frame = requestAnimationFrame(() => {
      frame = undefined
      fsResolveApply(reason)
    })
  } catch {
    fsResolveApply(reason)
  }
}

/** Finds what every notification missed, and puts back what something else removed. */
export function fsPoll(): void {
  if (document.hidden) return
  if (frame !== undefined) cancelAnimationFrame(frame)
  frame = undefined
  readMissed()
  if (parseFloat(document.documentElement.style.getPropertyValue('--fs')) !== _fsApplied) _fsApplied = NaN
  applyTextScale('poll')
}

/** What the last run left behind: the first reading, before anything can be measured. */
export function loadTextScale(): void {
  const legacy = device.get(LEGACY_KEY)
  if (legacy !== null) {
    const stop = FS_DETENTS.find((known) => known === Number(legacy))
    // In those versions 1 meant that nobody had touched the control.
    if (stop !== undefined && stop !== 1 && device.get(USER_KEY) === null) device.set(USER_KEY, String(stop))
    device.remove(LEGACY_KEY)
  }
  loadReading()
  _fsApplied = NaN
}

/** Measures, and from then on follows the system live. */
export function fsInit(): void {
  if (started) return
  started = true
  try {
    fsResolveApply('init')
    setInterval(fsPoll, FS_POLL_MS)
    followOsText(fsRefresh)
  } catch (error) {
    a11yDiag('fs-init-throw', messageOf(error))
  }
}

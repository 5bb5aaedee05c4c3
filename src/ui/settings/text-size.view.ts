/**
 * The size of all text: the system's own, or one of five stops. While the slider is dragged only a sample changes, and the
 * interface follows when it is let go: it must not move away under the finger.
 */
import { t } from '../../base/text.ts'
import {
  el, FS_DETENT_KEYS, FS_DETENTS, FS_MAX, FS_MIN, fsDetentIndex, fsK, fsNow, fsOs, fsPreview, fsSetUser, fsTotal, fsUser,
} from '../../kit/index.view.ts'

const slider = (): HTMLInputElement => el<HTMLInputElement>('fsUser')!
const system = (): HTMLInputElement => el<HTMLInputElement>('fsSys')!
const stopAt = (at: number): number => FS_DETENTS[at] ?? 1
/** Where the slider stands when nobody drags it: at the stop nearest to what is seen. */
const rest = (): number => fsDetentIndex(fsUser() ?? fsTotal())

export function syncTextSize(): void {
  if (!el('fsSizeRow')) return
  slider().value = String(rest())
  fsPreview(el('fsPreview')!)
  paint()
}

/** `dragged`: the stop under the finger; without it what is in force. */
function paint(dragged?: number): void {
  const chosen = dragged ?? fsUser()
  const cap = Math.min(FS_MAX, Math.max(FS_MIN, fsOs.cap))
  const shown = dragged === undefined ? fsNow() : Math.round(Math.min(cap, Math.max(FS_MIN, dragged)) * 100) / 100
  const percent = `${Math.round(shown * fsK() * 100)}%`
  const at = Number(slider().value)
  const name = chosen === undefined ? '' : t(FS_DETENT_KEYS[at]!)

  // A drag only previews: the switch tells what is stored.
  system().checked = fsUser() === undefined
  write('fsUserName', name)
  write('fsUserSys', fsK() !== 1 ? t('set.ui.textSize_sysEngine')
    : fsOs.src === 'none' ? t('set.ui.textSize_sysNone') : t('set.ui.textSize_sys', { pct: Math.round(fsOs.f * 100) }))
  write('fsUserTotal', t('set.ui.textSize_total', { pct: parseInt(percent) })
    + ((chosen ?? fsOs.f) > shown + 0.005 ? ` · ${t('set.ui.textSize_capped')}` : ''))
  write('fsUserPct', percent)
  slider().style.setProperty('--share', String(at / (FS_DETENTS.length - 1)))
  slider().setAttribute('aria-valuetext', `${name || t('set.ui.textSize_reset')} · ${percent}`)
}

function write(id: string, text: string): void {
  const line = el(id)
  if (line) line.textContent = text
}

/** Everything above grows or shrinks with the new size: the control stays where it was on the screen. */
function commit(stop: number | undefined): void {
  const row = el('fsSizeRow')!
  const scroller = el('setBody')!
  const top = row.getBoundingClientRect().top
  fsSetUser(stop)
  syncTextSize()
  requestAnimationFrame(() => {
    const moved = row.getBoundingClientRect().top - top
    if (Math.abs(moved) > 1) scroller.scrollTop += moved
  })
}

export function wireTextSize(): void {
  if (!el('fsSizeRow')) return
  const range = slider()
  range.addEventListener('input', () => {
    const stop = stopAt(Number(range.value))
    fsPreview(el('fsPreview')!, stop)
    paint(stop)
  })
  range.addEventListener('change', () => commit(stopAt(Number(range.value))))
  // Dragged away and back again: no change is reported, and the preview must go.
  for (const end of ['pointerup', 'pointercancel', 'blur']) {
    range.addEventListener(end, () => setTimeout(() => {
      if (Number(range.value) === rest()) syncTextSize()
    }))
  }
  system().addEventListener('change', () => commit(system().checked ? undefined : stopAt(Number(range.value))))
  addEventListener('zelna:fs', () => {
    if (range.offsetParent) syncTextSize()
  })
  syncTextSize()
}

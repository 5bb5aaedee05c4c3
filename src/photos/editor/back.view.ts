/** The editor's own way back: a sheet, then the tool, then the question whether to lose the edits, then the editor. */
import { closeModal, el, openModal } from '../../kit/index.view.ts'
import { pe, peDirty } from '../edits/session.ts'
import { changed, screen } from './screen.ts'
import { emptied } from './strip.view.ts'
import { endGesture, finishTool, focusEditor } from './tools.view.ts'

const SHEETS = { more: 'mPeMore', discard: 'mPeDiscard' } as const

export function openSheet(kind: keyof typeof SHEETS): void {
  if (!pe || pe.busy) return
  endGesture()
  screen.sheet = kind
  changed.emit()
  openModal(SHEETS[kind])
  el(SHEETS[kind])?.querySelector<HTMLElement>('[data-first]:enabled, .btn.primary')?.focus({ preventScroll: true })
}

export function closeSheet(): void {
  for (const id of Object.values(SHEETS)) closeModal(id)
  screen.sheet = null
  changed.emit()
  focusEditor()
}

export function back(): void {
  if (!pe) return
  if (screen.sheet) return closeSheet()
  if (pe.busy) return
  if (pe.mode !== 'preview') return finishTool()
  askToClose()
}

export function askToClose(): void {
  if (peDirty()) openSheet('discard')
  else emptied.close()
}

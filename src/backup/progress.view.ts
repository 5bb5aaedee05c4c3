/** The one sheet that shows an export or an import at work, and that stops it. */
import { bkEta } from '../base/durations.ts'
import { fmtFixed } from '../base/sizes.ts'
import { t } from '../base/text.ts'
import { closeModal, el, openModal } from '../kit/index.view.ts'
import { bkFmt } from './container/format.ts'
import type { AbortFlag } from './container/write.ts'
import type { Progress } from './ports.ts'

type Phase = 'scan' | 'seal' | 'imp'

const part = <T extends HTMLElement = HTMLElement>(id: string): T => el<T>(id)!
let job: { abort: AbortFlag; t0: number } | undefined

export function bkProgOpen(phase: Phase): AbortFlag {
  const abort: AbortFlag = { on: false }
  job = { abort, t0: performance.now() }
  part<HTMLProgressElement>('bkExpBar').value = 0
  part('bkExpTitle').textContent = t(phase === 'imp' ? 'bk.impTitle' : 'set.export_file')
  part('bkExpHint').textContent = t(phase === 'imp' ? 'bk.impHint' : 'bk.hint')
  bkProgText(phase === 'scan' ? t('bk.scanning') : '')
  const cancel = part<HTMLButtonElement>('bkExpCancel')
  cancel.disabled = false
  // The work ends itself at its next step, and closes the sheet.
  cancel.onclick = () => {
    abort.on = true
    cancel.disabled = true
    bkProgText(t('bk.cancelling'))
  }
  openModal('mBkExp')
  return abort
}

export function bkProgText(text: string): void {
  part('bkExpInfo').textContent = text
}

/** False once it was cancelled. */
export function bkProgScan({ records, valBytes }: { records: number; valBytes: number }): boolean {
  if (job?.abort.on) return false
  bkProgText(t('bk.scanned', { n: records, size: bkFmt(valBytes) }))
  return true
}

/** The time left counts from here: what came before was no transfer. */
export function bkProgStart(): void {
  if (job) job.t0 = performance.now()
}

export function bkProgWrite(written: number, size: number): void {
  if (!job || job.abort.on) return
  const pct = size ? Math.min(100, (written / size) * 100) : 0
  const seconds = (performance.now() - job.t0) / 1000
  const rate = seconds > 0.5 ? written / seconds : 0
  part<HTMLProgressElement>('bkExpBar').value = pct
  const eta = rate ? bkEta((size - written) / rate) : '…'
  bkProgText(t('bk.writing', { done: bkFmt(written), total: bkFmt(size), pct: fmtFixed(pct, 1), eta }))
}

export function bkProgClose(): void {
  job = undefined
  closeModal('mBkExp')
}

export const realProgress: Progress = { open: () => bkProgOpen('imp'), text: bkProgText, start: bkProgStart, write: bkProgWrite, close: bkProgClose }

/** One file, from one screen to another device's camera, with no network at all. */
import { bkEta } from '../../base/durations.ts'
import { toast, uiAlert } from '../../base/screens.ts'
import { fmtSize } from '../../base/sizes.ts'
import { t } from '../../base/text.ts'
import { ensureSaved } from '../../contacts/index.ts'
import { prepareFile, sendFile } from '../../files/index.ts'
import { closeModal, el, openModal } from '../../kit/index.view.ts'
import { confirmFileRisk } from '../../media/index.ts'
import { streamSeconds } from '../../optical/index.ts'
import { beginOpticalExport, startOpticalImport, stopOpticalExport, warmCodes } from '../../optical/index.view.ts'
import { say } from '../../state/notes.ts'
import { SAVED_KEY } from '../../state/state.ts'
import { mayChange } from '../../vault/index.ts'
import { FILE_QR_MAX, packFile, unpackFile } from './packed.ts'

/** By its first bytes a file says what it is. */
const HEAD = 16

const openFileTransfer = (): void => openModal('mFileTx')

/** Cleaned as if it were sent: nobody here knows whose camera looks at the screen. */
async function exportFileOptical(picked: File): Promise<void> {
  if (picked.size > FILE_QR_MAX) return uiAlert(t('qr.fileTooBig', { mb: FILE_QR_MAX / 2 ** 20 }))
  const file = await prepareFile(picked)
  if (file !== 'unreadable' && 'why' in file) return uiAlert(say(file.why))
  const bytes = file !== 'unreadable' && (await file.bytes.arrayBuffer().catch(() => undefined))
  if (!bytes) return uiAlert(t('sys.fileUnreadable'))
  const payload = packFile({ name: file.name, type: file.mime }, new Uint8Array(bytes))
  el('fqInfo')!.textContent = t('fq.info', { size: fmtSize(bytes.byteLength), eta: bkEta(streamSeconds(payload.length)) })
  return beginOpticalExport(payload, 'mFileQR')
}

function importFileOptical(): void {
  // Nothing is saved there: the file would be gone with the tab.
  if (mayChange()) void startOpticalImport(finishFileImport, 'ox.importFileTitle')
}

async function finishFileImport(payload: Uint8Array): Promise<void> {
  const file = unpackFile(payload)
  if (!file) return uiAlert(t('ox.notFile'))
  const { name, mime, bytes } = file
  // It will lie among the own things, which open without a question: so the question comes now.
  if (!(await confirmFileRisk(name, bytes.subarray(0, HEAD)))) return undefined
  ensureSaved()
  if (!(await sendFile(SAVED_KEY, { bytes: new Blob([bytes as BlobPart]), name, mime }))) return uiAlert(t('ox.saveRecvFail'))
  return toast(t('toast.fileReceivedSaved', { name }))
}

const TAPS = 10
/** The start has the network to itself before. */
const WARM_MS = 10_000

export function wireFileCodes(): void {
  setTimeout(() => void warmCodes(), WARM_MS)
  let taps = 0
  el('aboutTitle')!.addEventListener('click', () => {
    if (++taps < TAPS) return
    taps = 0
    closeModal('mAbout')
    openFileTransfer()
  })
  const picker = el<HTMLInputElement>('fqFile')!
  el('ftSend')!.addEventListener('click', () => {
    closeModal('mFileTx')
    picker.click()
  })
  picker.addEventListener('change', () => {
    const [file] = picker.files ?? []
    picker.value = ''
    if (file) void exportFileOptical(file)
  })
  el('ftRecv')!.addEventListener('click', () => {
    closeModal('mFileTx')
    importFileOptical()
  })
  el('fqDone')!.addEventListener('click', stopOpticalExport)
}

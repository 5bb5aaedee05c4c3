/** A friend's code, read from a photo or a screenshot. It only fills the add sheet: the person still presses Add. */
import { t } from '../base/text.ts'
import { el } from '../kit/index.view.ts'
import { openPicture, readPicture } from '../optical/index.view.ts'
import { addrErrText, linkParse } from '../store/index.ts'
import { readCard } from './add.ts'
import { openUnifiedAdd, showAddErr } from './add.view.ts'

function scanFail(problem: string): void {
  openUnifiedAdd()
  showAddErr(t(problem))
}

/** The same picture may be chosen twice in a row. */
export function scanFilePick(): void {
  const picker = el<HTMLInputElement>('qrFile')!
  picker.value = ''
  picker.click()
}

async function scanImageFile(file: File): Promise<void> {
  const picture = await openPicture(file)
  if (!picture) return scanFail('scan.openFail')
  const button = el<HTMLButtonElement>('btnScanQR')!
  button.disabled = true
  try {
    const text = await readPicture(picture)
    if (typeof text === 'string') handleScanResult(text)
    else scanFail('scan.noQr')
  } catch {
    scanFail('scan.readFail')
  } finally {
    button.disabled = false
  }
}

export function handleScanResult(text: string): void {
  const link = linkParse(text)
  const address = link?.ok && (link.kind === 'channel' || !!readCard(link.canon)) ? link.canon : ''
  openUnifiedAdd(address)
  // A name, a damaged address and one of a newer version say so themselves; anything else is simply no address.
  const known = link?.ok || ['newer', 'damaged'].includes(link?.err ?? '')
  if (!address) showAddErr((known && addrErrText(link)) || t('scan.notCard'))
}

export function wireScan(): void {
  el('btnScanQR')!.addEventListener('click', scanFilePick)
  el<HTMLInputElement>('qrFile')!.addEventListener('change', ({ currentTarget }) => {
    const [file] = (currentTarget as HTMLInputElement).files ?? []
    if (file) void scanImageFile(file)
  })
}

/** A friend's code, read from a photo or a screenshot. It only fills the add sheet: the person still presses Add. */
import { t } from '../base/text.ts'
import { el } from '../kit/index.view.ts'
import { openPicture, readPicture } from '../optical/index.view.ts'
import { addrErrText, linkParse } from '../store/index.ts'
import { readCard } from './add.ts'
import { openUnifiedAdd, setAddErr } from './add.view.ts'

/** The same picture may be chosen twice in a row. */
function scanFilePick(): void {
  const picker = el<HTMLInputElement>('qrFile')!
  picker.value = ''
  picker.click()
}

async function scanImageFile(file: File): Promise<void> {
  const picture = await openPicture(file)
  if (!picture) return setAddErr(t('scan.openFail'))
  const button = el<HTMLButtonElement>('btnScanQR')!
  button.disabled = true
  try {
    const text = await readPicture(picture)
    if (typeof text === 'string') handleScanResult(text)
    else setAddErr(t('scan.noQr'))
  } catch {
    setAddErr(t('scan.readFail'))
  } finally {
    button.disabled = false
  }
}

function handleScanResult(text: string): void {
  const link = linkParse(text)
  if (link?.ok && (link.kind === 'channel' || readCard(link.canon))) return openUnifiedAdd(link.canon)
  // A name, a damaged address and one of a newer version say so themselves; anything else is simply no address.
  const known = link?.ok || ['newer', 'damaged'].includes(link?.err ?? '')
  setAddErr((known && addrErrText(link)) || t('scan.notCard'))
}

export function wireScan(): void {
  el('btnScanQR')!.addEventListener('click', scanFilePick)
  el<HTMLInputElement>('qrFile')!.addEventListener('change', ({ currentTarget }) => {
    const [file] = (currentTarget as HTMLInputElement).files ?? []
    if (file) void scanImageFile(file)
  })
}

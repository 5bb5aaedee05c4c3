/** A friend's code, read by the camera or from a picture. It only fills the add sheet: the person still presses Add. */
import { t } from '../base/text.ts'
import { closeModal, el, make, openModal } from '../kit/index.view.ts'
import { mergeImportedServers } from '../net/index.ts'
import { ensureQrDecoder, openCamera, openPicture, readPicture, stopCamera, watchCamera } from '../optical/index.view.ts'
import { addrErrText, linkParse } from '../store/index.ts'
import { noteScanned, readCard } from './add.ts'
import { openUnifiedAdd, setAddErr } from './add.view.ts'
import { nameScreens } from './ports.ts'
import { finishFountainContact, type SignedContact } from './signed-code.ts'

/** A phone that looks more often only gets warm. */
const LOOK_MS = 80
/** How the frames of a stream begin. Read as a text, they make no sense. */
const STREAM = 'ZOX1'
let lastLookAt = -Infinity

/** Whoever wants a code. Its sheet stays open below. */
export interface CodeAsker {
  isWaiting(): boolean
  trouble(text: string): void
  take(text: string): void
}
const adding: CodeAsker = {
  isWaiting: () => el('mAdd')!.classList.contains('show'),
  trouble: setAddErr,
  take(text) {
    const link = linkParse(text)
    noteScanned(link?.ok ? link.canon : undefined)
    handleScanResult(text)
  },
}
let asker = adding

export async function openScan(asks = adding): Promise<void> {
  asker = asks
  const read = await ensureQrDecoder()
  if (!read) return asker.trouble(t('scan.decoderFail'))
  const stream = await openCamera()
  if (stream === 'late') return
  if (!stream) {
    // Browsers open a picker only right after a press; whoever thought about the camera for longer presses once more.
    if (navigator.userActivation?.isActive === false) asker.trouble(t('ox.cameraUnavail'))
    return scanFilePick()
  }
  // Whoever closed the sheet meanwhile wants no camera any more.
  if (!asker.isWaiting()) return stopCamera()
  const sheet = el('mScan')!
  // Over the sheet that asks, also over one that was made later.
  if (asker !== adding) sheet.parentElement!.append(sheet)
  openModal('mScan')
  watchCamera(stream, el<HTMLVideoElement>('scanVideo')!, (video) => {
    if (performance.now() - lastLookAt < LOOK_MS) return false
    lastLookAt = performance.now()
    const text = read(video)
    if (text === undefined) return false
    closeScan()
    asker.take(text)
    return true
  })
}

function closeScan(): void {
  stopCamera()
  closeModal('mScan')
}

/** The same picture may be chosen twice in a row. */
function scanFilePick(): void {
  const picker = el<HTMLInputElement>('qrFile')!
  picker.value = ''
  picker.click()
}

async function scanImageFile(file: File): Promise<void> {
  const picture = await openPicture(file)
  if (!picture) return asker.trouble(t('scan.openFail'))
  if (asker !== adding) return takeText(await readPicture(picture).catch(() => undefined))
  noteScanned(undefined)
  const button = el<HTMLButtonElement>('btnScanQR')!
  button.disabled = true
  try {
    const text = await readPicture(picture)
    if (typeof text === 'string' && !text.startsWith(STREAM)) return handleScanResult(text)
    const frame = text && await readPicture(picture, 'bin')
    const signed = frame instanceof Uint8Array ? await finishFountainContact(frame) : 'none'
    if (typeof signed === 'object') handleZcc1Result(signed)
    else if (signed) setAddErr(t(signed === 'none' ? 'scan.noQr' : signed))
  } catch {
    setAddErr(t('scan.readFail'))
  } finally {
    button.disabled = false
  }
}

function takeText(text: unknown): void {
  if (typeof text === 'string') asker.take(text)
  else asker.trouble(t('scan.noQr'))
}

function handleScanResult(text: string): void {
  const link = linkParse(text)
  const way = nameScreens.way(text)
  if (way) {
    closeModal('mAdd')
    return way.go()
  }
  if (link?.ok && (link.kind === 'channel' || readCard(link.canon))) return openUnifiedAdd(link.canon)
  // A name, a damaged address and one of a newer version say so themselves; anything else is simply no address.
  const known = link?.ok || ['newer', 'damaged'].includes(link?.err ?? '')
  setAddErr((known && addrErrText(link)) || t('scan.notCard'))
}

function handleZcc1Result({ address, relays }: SignedContact): void {
  openUnifiedAdd(address)
  const box = el('addRelays')!
  box.hidden = !relays.length
  box.replaceChildren(make('p', 'group-title', t('zcc.relaysTitle')), ...relays.map(relayRow))
}

/** Offered, never trusted by itself. */
function relayRow({ url, key }: SignedContact['relays'][number]): HTMLElement {
  const row = make('div', 'row')
  const name = make('span', 'words')
  const line = make('span', '', url)
  line.title = url
  name.append(line)
  const add = make('button', 'btn', t('zcc.addRelay'))
  add.type = 'button'
  add.addEventListener('click', () => {
    add.disabled = true
    void mergeImportedServers(`${url}?key=${key}`)
  })
  row.append(name, add)
  return row
}

export function wire(): void {
  el('scanCancel')!.addEventListener('click', closeScan)
  el('scanFromFile')!.addEventListener('click', () => {
    closeScan()
    scanFilePick()
  })
  document.addEventListener('visibilitychange', () => {
    if (document.hidden && el('mScan')!.classList.contains('show')) closeScan()
  })
  el<HTMLInputElement>('qrFile')!.addEventListener('change', ({ currentTarget }) => {
    const [file] = (currentTarget as HTMLInputElement).files ?? []
    if (file) void scanImageFile(file)
  })
}

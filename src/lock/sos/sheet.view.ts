/** The emergency contact: its sheet, its row in the settings, and the strip that stays while no alert would arrive. */
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { closeModal, el, openModal, showText } from '../../kit/index.view.ts'
import { mayChange } from '../../vault/index.ts'
import { sosAddrNorm } from './address.ts'
import { sosSaveUser } from './bake.ts'
import { clearSos, loadSos, sosRun, type Sos } from './record.ts'
import { sosChanged } from './refresh.ts'
import { sosStand, sosView, type Stand } from './stands.ts'

/** After the sheet that set the password has closed. */
const OFFER_MS = 350
const FOCUS_MS = 80

const part = <T extends HTMLElement = HTMLElement>(id: string): T => el<T>(id)!
const stored = (): Sos | null => loadSos({ soft: true })

function say(id: string, { text, tone }: Stand): void {
  const line = part(id)
  line.textContent = text
  for (const each of ['good', 'warn', 'bad']) line.classList.toggle(each, each === tone)
}

/** Everything but the two fields: somebody may be typing there. */
export function paintSos(): void {
  const record = stored()
  const stand = sosStand(record)
  say('sosState', stand)
  say('sosSub', stand)
  part('sosWarn').hidden = sosView(record) !== 'bare'
  part('sosClear').hidden = !record && !sosRun.keyErr
  paintStrip(record)
}

function paintStrip(record: Sos | null): void {
  const view = sosView(record)
  const strip = part('sosLegacyBar')
  strip.hidden = !view
  if (!view) return
  strip.dataset.state = view
  part('sosLegacyText').textContent = view === 'bare' ? t('sos.legacyBar')
    : view === 'rebind' ? t('sos.pendingBar') : `${t('sos.stuckBar')} ${sosRun.rebindErr}.`
}

/** Whether the settings' own list has to warn. */
export function sosTrouble(): boolean {
  const view = sosView(stored())
  return view === 'bare' || view === 'stuck'
}

/** Shows what is stored, whatever was typed the last time. `offer`: right after an emergency password was set. */
function openSosModal(offer = false): void {
  if (!mayChange()) return
  const record = stored()
  part<HTMLInputElement>('sosAddr').value = sosAddrNorm(record?.addr ?? '')
  part<HTMLTextAreaElement>('sosMsg').value = record?.msg ?? ''
  paintSos()
  part('sosOffer').hidden = !offer
  part('sosHint').hidden = offer
  showText(part('sosLater'), offer ? 'common.later' : 'common.close')
  openModal('mSos')
  setTimeout(() => {
    const warning = part('sosWarn')
    ;(warning.hidden ? part('sosAddr') : warning).scrollIntoView({ block: 'nearest' })
    part('sosAddr').focus({ preventScroll: true })
  }, FOCUS_MS)
}

export function offerSosAfterPanic(): void {
  setTimeout(() => {
    if (!stored() && !sosRun.keyErr) openSosModal(true)
  }, OFFER_MS)
}

async function save(): Promise<void> {
  const address = part<HTMLInputElement>('sosAddr').value.trim()
  if (!address) return say('sosState', { text: t('sos.enterAddr'), tone: 'bad' })
  const button = part<HTMLButtonElement>('sosSave')
  if (button.disabled) return
  button.disabled = true
  say('sosState', { text: t('sos.preparing'), tone: '' })
  const baked = await sosSaveUser(address, part<HTMLTextAreaElement>('sosMsg').value.trim())
  button.disabled = false
  if (baked.err && !baked.stale) return say('sosState', { text: `✗ ${baked.err}`, tone: 'bad' })
  paintSos()
  closeModal('mSos')
  toast(part('sosState').textContent)
}

export function wireSos(): void {
  part('sosOpen').addEventListener('click', () => openSosModal())
  part('sosLegacyBar').addEventListener('click', () => openSosModal())
  part('sosSave').addEventListener('click', () => void save())
  part('sosClear').addEventListener('click', () => {
    clearSos()
    for (const id of ['sosAddr', 'sosMsg']) part<HTMLInputElement>(id).value = ''
    paintSos()
  })
  sosChanged.on(paintSos)
  paintSos()
}

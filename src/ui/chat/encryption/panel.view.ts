/** The sheet behind the padlock: the code that two people compare, and the secret that they may add. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { safety_number } from '../../../core/index.ts'
import { el, iconNode, make, openModal, showText, type IconName } from '../../../kit/index.view.ts'
import { maskField } from '../../../lock/index.view.ts'
import { state } from '../../../state/state.ts'
import type { Contact, PeerKey } from '../../../state/types.ts'
import { nameOf } from '../../../store/index.ts'
import { openChat } from '../open-chat.ts'
import { clearPsk, layerState, setPsk, toggleVerified } from './layer.ts'
import { genStrongPsk } from './secret.ts'

/**
 * Whose code it shows, from its opening on: a notice may open another chat behind it, and nobody else may count as verified
 * for that, or get the secret.
 */
let shown: PeerKey | null = null
const person = (): Contact | undefined => (shown === null ? undefined : state.contacts[shown])

export function openEnc(): void {
  const [key, c] = openChat()
  if (!c || c.saved) return
  shown = key
  el('encSafety')!.replaceChildren(...codeGroups(c))
  el('encWho')!.textContent = t('enc.verify_hint', { name: nameOf(c) })
  foldInfo(false)
  renderVerifyState()
  renderPskState()
  openModal('mEnc')
}

/** Twelve groups of five digits: each is one thing to read out. */
function codeGroups(c: Contact): Node[] {
  try {
    return safety_number(state.account!, c.sign!).split(' ').map((group) => make('span', '', `${group} `))
  } catch {
    return [document.createTextNode('—')]
  }
}

function foldInfo(folded: boolean): void {
  el('encInfo')!.hidden = folded
  el('encInfoToggle')!.setAttribute('aria-expanded', String(!folded))
}
const toggleEncInfo = (): void => foldInfo(!el('encInfo')!.hidden)

function renderVerifyState(): void {
  const c = person()
  if (!c) return
  stateLine('verifyState', c.verified ? 'shield' : 'shield-empty', c.verified ? 'good' : '', t(c.verified ? 'enc.verifiedYes' : 'enc.verifiedNo'))
  showText(el('verifyBtn')!, c.verified ? 'enc.verifyBtnClear' : 'enc.verifyBtnSet')
}

/** Painted only when it says something else: a screen reader reads every change aloud. */
function stateLine(id: string, icon: IconName, mood: string, text: string): void {
  const line = el(id)!
  if (line.textContent === text) return
  line.className = `encstate ${mood}`.trim()
  line.replaceChildren(iconNode(icon), make('span', '', text))
}

const LAYER_TEXT = { off: '', peer: 'enc.pskPeerSet', set: 'enc.pskSetUnconfirmed', confirmed: 'enc.pskConfirmed' }

/** `keep`: a secret that somebody is typing stays. */
function renderPskState(keep = false): void {
  const c = person()
  if (!c) return
  const layer = layerState(c)
  const own = layer === 'set' || layer === 'confirmed'
  if (!keep) {
    showSecret('', false)
    el('pskErr')!.textContent = ''
  }
  el('pskState')!.hidden = layer === 'off'
  stateLine('pskState', 'lock', layer === 'confirmed' ? 'good' : 'waits', LAYER_TEXT[layer] && t(LAYER_TEXT[layer]))
  for (const id of ['encPskHint', 'pskRow', 'pskOk']) el(id)!.hidden = own
  el('pskClear')!.hidden = !own
  // A secret that the other one chose has to be typed as given.
  el('pskGen')!.hidden = layer !== 'off'
}

function showSecret(secret: string, readable: boolean): void {
  const field = el<HTMLInputElement>('pskA')!
  field.value = secret
  field.classList.toggle('masked', !readable)
  if (readable) field.type = 'text'
  else maskField(field)
}

/** For what arrives while the sheet is open: the peer set a secret, or proved the own one. */
export function refreshEnc(): void {
  if (!el('mEnc')?.classList.contains('show')) return
  renderVerifyState()
  renderPskState(true)
}

async function set(): Promise<void> {
  const key = shown
  const button = el<HTMLButtonElement>('pskOk')!
  if (!key || button.disabled) return
  button.disabled = true
  const problem = await setPsk(key, el<HTMLInputElement>('pskA')!.value)
  button.disabled = false
  if (shown !== key) return
  if (problem !== null) el('pskErr')!.textContent = problem
  else renderPskState()
  renderVerifyState()
}

async function generate(): Promise<void> {
  const secret = genStrongPsk()
  showSecret(secret, true)
  try {
    await navigator.clipboard.writeText(secret)
    toast(t('enc.pskGenCopied'))
  } catch {
    // It stands readable in the field.
  }
}

export function wire(): void {
  el('encInfoToggle')?.addEventListener('click', toggleEncInfo)
  el('verifyBtn')?.addEventListener('click', () => {
    if (shown) toggleVerified(shown)
    renderVerifyState()
  })
  el('pskGen')?.addEventListener('click', () => void generate())
  el('pskOk')?.addEventListener('click', () => void set())
  el('pskA')?.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing || el('pskOk')!.hidden) return
    event.preventDefault()
    void set()
  })
  el('pskClear')?.addEventListener('click', () => {
    if (shown) void clearPsk(shown).then(() => renderPskState())
  })
}

/** The sheet into which an address is pasted. It says what the text is while it is typed, and offers only what works. */
import { t } from '../base/text.ts'
import { closeModal, el, hasTouch, make, openModal, showText } from '../kit/index.view.ts'
import { state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { canon, cardOf, linkAddr } from '../store/index.ts'
import { addContact, addressVerdict, detectAddCandidate, type Verdict } from './add.ts'
import { nameScreens } from './ports.ts'

const CHECK_PAUSE_MS = 150

const field = (): HTMLTextAreaElement => el<HTMLTextAreaElement>('addAddr')!
const nameField = (): HTMLInputElement => el<HTMLInputElement>('addName')!
let pause: ReturnType<typeof setTimeout> | undefined

export function openUnifiedAdd(prefill = ''): void {
  field().value = canon(prefill) || unwrapped(prefill)
  nameField().value = ''
  el('addRelays')!.hidden = true
  const found = prefill ? detectAddCandidate(field().value) : null
  const isGiven = !!found && !('err' in found)
  el('mAdd')!.toggleAttribute('data-given', isGiven)
  field().placeholder = nameScreens.hint() ?? t('common.zelna_addr_ph')
  openModal('mAdd')
  live()
  requestAnimationFrame(() => (!isGiven ? field() : found.kind === 'channel' || hasTouch() ? el('addOk')! : nameField()).focus())
}
export const openAddContact = (): void => openUnifiedAdd()

/** The address with the queue that the stranger told: the bare one could not be added. */
export function addFromUnknown(key: PeerKey): void {
  const c = state.contacts[key]
  if (c) openUnifiedAdd(cardOf(c))
}

function showAddErr(text = ''): void {
  el('addErr')!.textContent = text
}

/** Whatever went wrong with an address is said where it was asked for. */
export function setAddErr(text: string): void {
  openModal('mAdd')
  showAddErr(text)
}

function live(): void {
  clearTimeout(pause)
  const verdict = addressVerdict(field().value)
  const line = el('addrLive')!
  line.hidden = !verdict
  line.className = `verdict ${verdict?.tone ?? ''}`
  line.replaceChildren(...(verdict ? wordsOf(verdict) : []))
  showAddErr()
  refreshAddOk()
}

function wordsOf({ text, instead }: Verdict): (string | Node)[] {
  if (!instead) return [text]
  const at = text.lastIndexOf(instead)
  const button = make('button', 'wordlink', instead)
  button.type = 'button'
  button.addEventListener('click', () => {
    field().value = instead
    live()
    field().focus()
  })
  return [text.slice(0, at), button, text.slice(at + instead.length)]
}

function refreshAddOk(): void {
  const found = detectAddCandidate(field().value)
  const kind = found && 'kind' in found ? found.kind : null
  el('addOk')!.hidden = !kind
  // People are known by the names that one gives them.
  el('addNameRow')!.hidden = kind !== 'contact'
  showText(el('addOk')!, kind === 'channel' ? 'add.subscribe' : 'common.add')
  if (found && 'kind' in found && found.kind === 'name') el('addOk')!.textContent = found.label
  if (found && 'kind' in found && found.kind === 'channel') el('addTitle')!.textContent = found.name
  else showText(el('addTitle')!, 'contacts.add')
}

function doAddUnified(): void {
  const found = detectAddCandidate(field().value)
  if (found && 'kind' in found && found.kind === 'name') {
    closeModal('mAdd')
    return found.go()
  }
  const problem = !found || 'err' in found ? (found?.err ?? t('addr.invalid')) : addContact(found.value, nameField().value.trim())
  if (problem) showAddErr(problem)
  else closeModal('mAdd')
  refreshAddOk()
}

/** A pasted link becomes the address that it carries. */
function unwrapped(text: string): string {
  if (!/^\s*(zelna|https?):/i.test(text)) return text
  const link = linkAddr(text.trim())
  return link && link.form !== 'bare' ? link.canon : text
}

async function paste(): Promise<void> {
  const text = await navigator.clipboard.readText().catch(() => '')
  if (!text.trim()) return
  field().value = unwrapped(text.trim())
  live()
  // It takes the place of the pressed button.
  if (!el('addOk')!.hidden) el('addOk')!.focus()
}

export function wireAdd(): void {
  field().addEventListener('input', () => {
    const text = unwrapped(field().value)
    if (text !== field().value) field().value = text
    clearTimeout(pause)
    pause = setTimeout(live, CHECK_PAUSE_MS)
  })
  field().addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || event.isComposing) return
    // An address may come in several lines; once it is whole, there is nothing to go on with.
    const found = detectAddCandidate(field().value)
    if (!(event.ctrlKey || event.metaKey) && (!found || 'err' in found)) return
    event.preventDefault()
    doAddUnified()
  })
  nameField().addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && !event.isComposing) doAddUnified()
  })
  el('btnPasteAddr')!.addEventListener('click', () => void paste())
  el('addOk')!.addEventListener('click', doAddUnified)
}

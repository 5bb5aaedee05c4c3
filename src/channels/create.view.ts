/** A name, and the new channel opens. The page stands still while the device works for it: that is said before it does. */
import { html } from 'lit-html'
import { t } from '../base/text.ts'
import { openConversation } from '../chats/index.ts'
import { closeModal, el } from '../kit/index.view.ts'
import { channelKey } from '../state/keys.ts'
import { createChannel } from './begin.ts'
import { SHEET, showSheet } from './sheet.view.ts'

export function openCreateChannel(): void {
  paint()
  const name = el<HTMLInputElement>('chanNewName')!
  name.value = ''
  requestAnimationFrame(() => name.focus())
}

function paint({ problem = '', working = false } = {}): void {
  showSheet(t('chan.new_title'), html`
    <input class="field" id="chanNewName" type="text" dir="auto" maxlength="64" autocomplete="off" ?disabled=${working}
      placeholder=${t('chan.new_name_ph')} aria-label=${t('common.name')} @keydown=${(event: KeyboardEvent) => event.key === 'Enter' && void create()}>
    <p class="error" id="chanNewErr" role="alert">${problem}</p>
    <p class="hint">${t('chan.new_hint')}</p>
    <p class="hint" role="status">${t(working ? 'chan.new_working' : 'chan.new_work')}</p>`, html`
    <button class="btn" type="button" data-close ?disabled=${working}>${t('common.cancel')}</button>
    <button class="btn primary" id="chanNewOk" type="button" ?disabled=${working} @click=${() => void create()}>${t('common.create')}</button>`)
}

async function create(): Promise<void> {
  const field = el<HTMLInputElement>('chanNewName')!
  const name = field.value.trim()
  if (!name) {
    paint({ problem: t('chan.enterName') })
    return field.focus()
  }
  // From here on no second press arrives, and the words are on the screen before the page stands still.
  paint({ working: true })
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  const id = createChannel(name)
  if (!id) return paint({ problem: t('chan.createFail') })
  closeModal(SHEET)
  openConversation(channelKey(id))
}

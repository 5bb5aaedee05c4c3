/** What can be done with a channel: pass it on, and for its owner all that keeps it alive. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { toast, uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { chatScreen } from '../chats/index.ts'
import { showCardQR } from '../contacts/index.view.ts'
import { closeModal, copyText, el, icon, type IconName } from '../kit/index.view.ts'
import { state } from '../state/state.ts'
import type { ChannelRecord, Hex } from '../state/types.ts'
import { setChannelAvatar } from './avatar.ts'
import { healChannelOnRelays } from './heal.ts'
import { deleteChannel, unsubscribeChannel } from './remove.ts'
import { SHEET, showSheet } from './sheet.view.ts'

export function openChannelMenu(id: Hex): void {
  const c = state.channels[id]
  if (!c) return
  showSheet(c.name, html`
    <p class="hint">${t('chan.inviteHint')}</p>
    <div class="group">
      ${row('copy', 'chan.copyLink', () => void copyLink(c), 'chanCopy')}
      ${row('qr', 'chan.invite', () => leaveFor(() => void showCardQR(c.card, c.name)), 'chanInvite')}
      ${row('share', 'chan.share', () => leaveFor(() => chatScreen().share(c.card, c.name)), 'chanShare')}
    </div>
    ${c.owned ? html`
      <div class="group">
        ${row('image', 'chan.set_avatar', () => el('chanAvatarFile')!.click(), 'chanAvatar')}
        ${row('refresh', 'chan.restore', () => leaveFor(() => void healChannelOnRelays(c)), 'chanRestore')}
      </div>
      <input id="chanAvatarFile" type="file" accept="image/*" hidden @change=${(event: Event) => pickAvatar(c, event)}>` : nothing}
    <div class="group">
      ${c.owned ? row('bin', 'chan.delete', () => void end(c), 'chanDelete', true) : row('close', 'chan.unsubscribe', () => void part(c), 'chanUnsub', true)}
    </div>`, html`
    <button class="btn primary" type="button" data-close>${t('common.done')}</button>`)
}

const row = (look: IconName, words: string, act: () => void, id: string, danger = false): TemplateResult => html`
  <button class="row ${danger ? 'danger' : ''}" id=${id} type="button" @click=${act}>${icon(look)}<span class="words">${t(words)}</span></button>`

function leaveFor(next: () => void): void {
  closeModal(SHEET)
  next()
}

async function copyLink({ card }: ChannelRecord): Promise<void> {
  toast(t((await copyText(card)) ? 'toast.copied' : 'toast.copyFail'))
}

function pickAvatar({ id }: ChannelRecord, event: Event): void {
  const input = event.target as HTMLInputElement
  const [file] = input.files ?? []
  // The same picture can be chosen again.
  input.value = ''
  if (file) leaveFor(() => void setChannelAvatar(id, file))
}

async function end(c: ChannelRecord): Promise<void> {
  if (!(await uiConfirm(t('chan.deleteConfirm'), { danger: true, ok: t('common.delete') }))) return
  leaveFor(() => void deleteChannel(c.id))
}

async function part(c: ChannelRecord): Promise<void> {
  if (!(await uiConfirm(t('chan.unsubConfirm', { name: c.name }), { danger: true, ok: t('chan.unsubscribe') }))) return
  leaveFor(() => unsubscribeChannel(c.id))
}

/**
 * Addresses made for one person each: made, shown again, and taken back. The profile keeps the section out of sight, since
 * links do the same for everybody.
 */
import { html, render, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { uiConfirm, uiPrompt } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { queue_card_ext } from '../core/index.ts'
import { copyText, el } from '../kit/index.view.ts'
import { state } from '../state/state.ts'
import type { InviteRecord } from '../state/types.ts'
import { mayChange } from '../vault/index.ts'
import { setCopyHint, showCopied, wireAddressBox } from './address-box.view.ts'
import { showCardQR } from './card-qr.view.ts'
import { inviteCard, mintInvite, revokeInvite } from './invites.ts'

export function renderInvites(): void {
  const list = el('inviteList')
  if (list) render(repeat(state.invites, ({ label }) => label, inviteRow), list)
}

const qrTitle = (name = ''): string => (name ? t('inv.qrTitleNamed', { name }) : t('inv.qrTitle'))

function inviteRow(invite: InviteRecord): TemplateResult {
  return html`
    <div class="row">
      <span class="words"><bdi>${invite.name || t('inv.defaultName')}</bdi><span>#${invite.label.toString(16)}</span></span>
      <button class="btn" type="button" @click=${() => void showCardQR(inviteCard(invite), qrTitle(invite.name))}>QR</button>
      <button class="btn quiet danger" type="button" @click=${() => void revoke(invite)}>${t('inv.revoke')}</button>
    </div>`
}

async function revoke({ label }: InviteRecord): Promise<void> {
  if (!mayChange('represent') || !(await uiConfirm(t('inv.revokeConfirm'), { danger: true, ok: t('inv.revoke') }))) return
  await revokeInvite(label)
  renderInvites()
}

let shown = { card: '', title: '' }
function show(card: string, title: string): void {
  if (!card) return
  shown = { card, title }
  el('invText')!.textContent = card
  setCopyHint('invHint')
  hideNewInvite(false)
}

/** What was made at an earlier visit is in the list. */
export function hideNewInvite(hidden = true): void {
  for (const id of ['invCard', 'invQrBtnRow']) el(id)?.toggleAttribute('hidden', hidden)
}

async function create(): Promise<void> {
  if (!mayChange('represent')) return
  const name = (await uiPrompt(t('inv.whoPrompt')))?.trim()
  if (name === undefined) return
  show(await mintInvite(name), qrTitle(name))
  renderInvites()
}

/** The own address with the keys in it: a first text to it asks no relay for them. */
function showExtended(): void {
  try {
    show(queue_card_ext(state.account!, 0n, true), t('profile.ext_card'))
  } catch {
    // Without it the ordinary address serves as well.
  }
}

export function wireInvites(): void {
  el('btnInvite')!.addEventListener('click', () => void create())
  el('btnExtCard')!.addEventListener('click', showExtended)
  el('invShowQR')!.addEventListener('click', () => void showCardQR(shown.card, shown.title))
  wireAddressBox('invCard', async () => showCopied('invHint', await copyText(shown.card)))
}

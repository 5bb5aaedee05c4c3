/** Where a message or a card is to go, and the bar that says so until it is sent. */
import { html, render } from 'lit-html'
import { t } from '../../../base/text.ts'
import { closeModal, el, iconButton, iconNode, isNarrow, make, openModal, showText } from '../../../kit/index.view.ts'
import type { Message } from '../../../state/types.ts'
import { syncComposerButtons } from '../composer/record.view.ts'
import { armedForward, armFwdConfirm, clearFwdConfirm, forwardChanged, fwdTargets, type Pass, type Passed } from './forward.ts'

let offered: Passed | undefined

export const openMsgForwardPicker = (msg: Message, pass: Pass): void => openPicker({ msg, pass })
export function openShareCard(card: string, label = ''): void {
  if (card) openPicker({ card: card.trim(), label })
}

function openPicker(what: Passed): void {
  offered = what
  clearFwdConfirm()
  renderForwardPicker(what)
  openModal('mFwdPick')
}

const HEADS = { chats: 'share.contacts', groups: 'share.groups', channels: 'share.channels' } as const

function renderForwardPicker(what: Passed): void {
  const isCard = 'card' in what
  showText(el('fwdPickTitle')!, isCard ? 'share.pick_title' : 'fwd.title')
  const targets = fwdTargets(what)
  render(targets.length
    ? targets.map((chat, at) => html`
        ${isCard && chat.tab !== targets[at - 1]?.tab ? html`<h3 class="group-title">${t(HEADS[chat.tab])}</h3>` : ''}
        ${chat.row()}`)
    : html`<p class="hint">${t('contact.noneActive')}</p>`, el('fwdPickList')!)
}

const NARROW_CHARS = 40
const WIDE_CHARS = 120

function previewFwd(text: string, limit = isNarrow() ? NARROW_CHARS : WIDE_CHARS): string {
  const letters = [...text]
  return letters.length > limit ? `${letters.slice(0, limit).join('')}…` : text
}

function renderFwdBar(): void {
  const bar = el('fwdBar')
  const armed = armedForward()
  if (!bar) return
  bar.hidden = !armed
  el('btnSend')?.classList.toggle('ready', !!armed)
  syncComposerButtons()
  if (!armed) return bar.replaceChildren()
  const words = make('div', 'words')
  const preview = make('span', 'clip', previewFwd(armed.preview))
  preview.dir = 'auto'
  words.append(make('b', 'clip', armed.title), preview)
  bar.replaceChildren(iconNode('forward'), words, iconButton('close', t('common.cancel'), clearFwdConfirm))
}

export function wire(): void {
  forwardChanged.on(renderFwdBar)
  el('fwdPickList')?.addEventListener('click', ({ target }) => {
    const key = (target as Element).closest<HTMLElement>('[data-k]')?.dataset.k
    if (!key || !offered) return
    closeModal('mFwdPick')
    armFwdConfirm(offered, key)
  })
}

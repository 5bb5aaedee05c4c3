/** One sheet for a new group and for one that is there: it is rebuilt from the record after every step. */
import { html, render, type TemplateResult } from 'lit-html'
import { unhex } from '../base/bytes.ts'
import { t } from '../base/text.ts'
import { myPicture, personPicture } from '../contacts/index.ts'
import { pictureOver } from '../contacts/index.view.ts'
import { el, icon, openModal } from '../kit/index.view.ts'
import { state } from '../state/state.ts'
import type { PeerKey } from '../state/types.ts'
import { colorOfKey, initials, nameOfKey } from '../store/index.ts'
import { gAddEligible } from './frames.ts'

export const SHEET = 'mGroupList'

export function showSheet(title: string, body: TemplateResult, actions: TemplateResult): void {
  el('groupListTitle')!.textContent = title
  render(body, el('groupListBox')!)
  render(actions, el('mGroupListActions')!)
  openModal(SHEET)
}

/** In the order in which they were added. */
export const candidates = (): PeerKey[] => Object.keys(state.contacts).filter((k) => gAddEligible(k) && !state.contacts[k]!.groupOnly)

/** Whoever wrote first is missing among them: what brings them there. */
export const answerFirst = (inside: readonly PeerKey[] = []): TemplateResult | undefined =>
  Object.entries(state.contacts).some(([k, { unknown, messages }]) => unknown && messages.length && !inside.includes(k))
    ? html`<p class="hint">${t('grp.answerFirst')}</p>` : undefined

export const portrait = (k: PeerKey): TemplateResult => html`
  <span class="avatar small" aria-hidden="true" style="--face:${colorOfKey(unhex(k))}">
    ${k === state.myKey ? icon('person') : html`<span>${initials(nameOfKey(k))}</span>`}${pictureOver(k === state.myKey ? myPicture() : personPicture(k))}
  </span>`

/** A name, and who is in it: the new group opens at once. */
import { html, nothing } from 'lit-html'
import { t } from '../base/text.ts'
import { openConversation } from '../chats/index.ts'
import { closeModal, el } from '../kit/index.view.ts'
import { groupKey } from '../state/keys.ts'
import type { PeerKey } from '../state/types.ts'
import { nameOfKey } from '../store/index.ts'
import { groupCreate } from './governing.ts'
import { answerFirst, candidates, portrait, SHEET, showSheet } from './sheet.view.ts'

export function openCreateGroup(): void {
  const chosen = new Set<PeerKey>()
  paint(chosen, '')
  const name = el<HTMLInputElement>('groupName')!
  name.value = ''
  el('groupListBox')!.querySelectorAll<HTMLInputElement>('.people input').forEach((box) => (box.checked = false))
  requestAnimationFrame(() => name.focus())
}

function paint(chosen: Set<PeerKey>, problem: string): void {
  const people = candidates()
  const create = (): void => {
    const field = el<HTMLInputElement>('groupName')!
    const name = field.value.trim()
    if (!name) return field.focus()
    const made = groupCreate(name, [...chosen])
    if ('err' in made) return paint(chosen, made.err)
    closeModal(SHEET)
    openConversation(groupKey(made.id))
  }
  const choose = (k: PeerKey, box: EventTarget | null): void => {
    if ((box as HTMLInputElement).checked) chosen.add(k)
    else chosen.delete(k)
  }
  /** With nobody chosen the name is only the first half: on to the people. */
  const named = ({ key }: KeyboardEvent): void => {
    if (key !== 'Enter') return
    const next = chosen.size ? null : el('groupListBox')!.querySelector<HTMLElement>('.people input')
    if (next) next.focus()
    else create()
  }
  showSheet(t('grp.newTitle'), html`
    <input class="field" id="groupName" type="text" dir="auto" maxlength="48" autocomplete="off" placeholder=${t('grp.newNamePh')}
      aria-label=${t('grp.newNamePh')} @keydown=${named}>
    ${people.length ? html`<p class="hint">${t('grp.namesShown')} ${t('grp.pickMembers')}</p>` : nothing}
    <div class="group people">${people.map((k) => html`
      <label class="row">${portrait(k)}<span class="words"><bdi>${nameOfKey(k)}</bdi></span>
        <input class="check" type="checkbox" @change=${(event: Event) => choose(k, event.target)}></label>`)}</div>
    ${answerFirst() ?? (people.length ? nothing : html`<p class="hint">${t('grp.noFullCardContacts')}</p>`)}
    <p class="error" role="alert">${problem}</p>`, html`
    <button class="btn" type="button" data-close>${t('common.cancel')}</button>
    <button class="btn primary" id="groupCreateOk" type="button" @click=${create}>${t('grp.create')}</button>`)
}

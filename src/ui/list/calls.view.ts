/** Who called whom, in the list of a wide window. A row leads to the chat. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { device } from '../../base/device.ts'
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { personPicture } from '../../contacts/index.ts'
import { icon } from '../../kit/index.view.ts'
import { callsAllowed } from '../../net/index.ts'
import { state } from '../../state/state.ts'
import { colorOf, fmtDur, listTime, nameOf } from '../../store/index.ts'
import { callLabelKey } from '../chat/log/states.ts'
import { callLog, type LoggedCall } from '../nav/call-log.ts'
import { face, rowLines } from './row.view.ts'

const SHOWN = 300

export function renderCallList(): TemplateResult {
  const calls = callLog().slice(0, SHOWN)
  if (!calls.length && !callsAllowed()) return callsOff()
  if (!calls.length) return html`<div class="empty">${icon('phone')}<p>${t('rail.callsNone')}</p></div>`
  return html`<ul>${repeat(calls, ({ entry }) => entry.id, (call) => html`<li>${callRow(call)}</li>`)}</ul>`
}

/** Nobody finds the switch in the settings by themselves. */
function callsOff(): TemplateResult {
  const allow = (): void => {
    device.turn('zelna_calls', true)
    markDirty('contacts', 'chat', 'nav')
  }
  return html`
    <div class="empty">
      ${icon('phone')}<p>${t('rail.callsOff')}</p>
      <button class="btn" type="button" @click=${allow}>${t('rail.callsAllow')}</button>
    </div>`
}

function callRow({ key, contact, entry }: LoggedCall): TemplateResult {
  const name = nameOf(contact)
  const length = entry.outcome === 'answered' && (entry.dur ?? 0) > 0 ? ` · ${fmtDur(entry.dur!)}` : ''
  return html`
    <button class="row contact" type="button" data-k=${key} aria-current=${state.selected === key ? 'true' : nothing}>
      ${face(name, { color: colorOf(contact), picture: personPicture(key), presence: '' })}
      ${rowLines({
        title: html`<bdi class="clip">${name}</bdi>`,
        time: listTime(entry.ts),
        last: html`<span class="callline ${entry.outcome === 'missed' ? 'missed' : ''}">${icon('phone')} ${entry.dir === 'in' ? '↙' : '↗'} ${
          t(callLabelKey(entry))}${length}</span>`,
      })}
    </button>`
}

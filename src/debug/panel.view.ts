/**
 * The diagnosis: the client's live state on a device without developer tools. It keeps nothing, and repaints once a second
 * while it is open.
 */
import { html, nothing, render } from 'lit-html'
import { device } from '../base/device.ts'
import { messageOf } from '../base/errors.ts'
import { toast } from '../base/screens.ts'
import { shell } from '../base/shell.ts'
import { t } from '../base/text.ts'
import type { SwitchName } from '../base/values.ts'
import { closeModal, copyText, icon, make, openModal } from '../kit/index.view.ts'
import { netSample } from '../net/index.ts'
import { netSectionHTML } from '../net/index.view.ts'
import { tracing } from '../vault/index.ts'
import { isOlderVoice, switchVoice } from '../voice/index.ts'
import { dbgPing } from './pings.ts'
import { dbgRows } from './rows.view.ts'

const TICK_MS = 1000

/** What a restart applies. */
const SWITCHES = [
  ['coalesce', 'zelna_save_coalesce'], ['b64', 'zelna_vault_b64'], ...(shell() ? [['native', 'zelna_vault_native'] as const] : []),
] as const
/** As they were when the client started: a change is marked until the restart. */
const atStart = SWITCHES.map(([, key]) => device.get(key))

let panel: HTMLElement | undefined
let _dbgTimer: ReturnType<typeof setInterval> | undefined
let ticks = 0

export function openDebugPanel(): void {
  panel ??= build()
  openModal('dbgPanel')
  // Who saves without a reason is named from now on, also while the diagnosis is closed.
  tracing.on = true
  ticks = 0
  clearInterval(_dbgTimer)
  _dbgTimer = setInterval(renderDebugPanel, TICK_MS)
  renderDebugPanel()
}

function build(): HTMLElement {
  const sheet = make('div', 'modal')
  sheet.id = 'dbgPanel'
  sheet.setAttribute('role', 'dialog')
  sheet.setAttribute('aria-modal', 'true')
  sheet.setAttribute('aria-label', t('dbg.title'))
  document.body.append(sheet)
  return sheet
}

function renderDebugPanel(): void {
  // However it was closed.
  if (!panel?.classList.contains('show')) return clearInterval(_dbgTimer)
  dbgPing()
  if (ticks++ % 2 === 0) void netSample()
  render(html`
    <div class="card wide">
      <div class="sheet-head">
        <h2>${t('dbg.title')}</h2>
        <button class="btn quiet" type="button" @click=${copy}>${t('dbg.copy')}</button>
        <button class="iconbtn" type="button" data-close aria-label=${t('common.close')} @click=${() => closeModal(panel!)}>${icon('close')}</button>
      </div>
      ${dbgRows().map(({ title, rows }) => html`
        <h3 class="group-title">${title}</h3>
        ${rows.length ? html`<div class="group netview"><dl class="facts">${rows.map(({ label, value }) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl></div>` : nothing}`)}
      <h3 class="group-title">${t('set.tab.netmon')}</h3>
      <div class="group netview">${netSectionHTML()}</div>
      <div class="actions">
        <button class="btn quiet" type="button" @click=${tryNotice}>${t('dbg.notify')}</button>
        <button class="btn quiet" type="button" @click=${flipVoice}>${t('dbg.voice')}: ${t(isOlderVoice() ? 'dbg.voiceOld' : 'dbg.voiceNew')}</button>
        <button class="btn quiet" type="button" @click=${flipGlass}>LG2: ${t(glassOff() ? 'dbg.off' : 'dbg.on')}</button>
        ${SWITCHES.map(([name, key], at) => {
          const on = device.isOn(key)
          const changed = on !== (atStart[at] !== '0')
          return html`<button class="btn quiet" type="button" @click=${() => flip(key, on)}>${name}: ${t(on ? 'dbg.on' : 'dbg.off')}${changed ? ' ↻' : ''}</button>`
        })}
        <button class="btn" type="button" @click=${() => location.reload()}>${t('dbg.restart')}</button>
      </div>
    </div>`, panel)
}

function flip(key: SwitchName, on: boolean): void {
  if (on) device.set(key, '0')
  else device.remove(key)
  renderDebugPanel()
}

const GLASS = 'zelna_lg2'
const glassOff = (): boolean => !device.isOn(GLASS)
/** At once, and for good. */
function flipGlass(): void {
  document.documentElement.classList.toggle('no-lg2', !glassOff())
  flip(GLASS, !glassOff())
}

/** Asks the desktop shell's window for notices itself, whether or not somebody looks and wants any. */
function tryNotice(): void {
  const desk = shell()
  if (desk?.platform !== 'desktop') return void toast(t('dbg.notDesktop'))
  desk.call('show_notify').then((answer) => toast(`show_notify: ${String(answer)}`), (error: unknown) => toast(t('dbg.errPrefix', { why: messageOf(error) })))
}

function flipVoice(): void {
  switchVoice()
  renderDebugPanel()
}

/** For a report to somebody else: nothing that names a contact. */
async function copy(): Promise<void> {
  const text = dbgRows().map(({ title, rows }) =>
    [`[${title}]`, ...rows.filter(({ personal }) => !personal).map(({ label, value }) => `${label}: ${value}`)].join('\n')).join('\n\n')
  toast(t(await copyText(text) ? 'dbg.copied' : 'dbg.clipUnavail'))
}

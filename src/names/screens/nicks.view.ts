/** The usernames that one has: a list of them, and a page for each. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { toast, uiConfirm } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { DAY_MS } from '../../base/time.ts'
import { icon } from '../../kit/index.view.ts'
import { releaseAt } from '../../registry/index.ts'
import { namesState } from '../now.ts'
import type { NamesRoom, OwnName, Reach } from '../types.ts'
import { dayAndMonth, fullDate } from './figures.ts'
import { nsGates } from '../gates.ts'
import { openNick } from './nick.view.ts'
import { progressOf, STEP_NAMES } from './progress.ts'
import { progressBar, ring } from './progress.view.ts'
import { reachChoice } from './reach.view.ts'
import { act, askNames, head, line, makeSheet, shareRow, written, type Sheet } from './sheet.view.ts'
import { syncFold } from './sync.view.ts'

const ID = 'mNicks'
const ABOUT_CHARS = 280
const ABOUT_PAUSE_MS = 600
/** After its end a name can still be renewed. */
const GRACE_MS = 60 * DAY_MS

let sheet: Sheet
/** The name whose page is open. */
let chosen: string | undefined
let can: Partial<NamesRoom> = {}
/** Typed and not handed over yet. */
let about: { label: string; text: string; pause: ReturnType<typeof setTimeout> } | undefined

export function makeNicks(): void {
  sheet = makeSheet(ID, card, saveAbout)
}

export function openNicks(label?: string): void {
  chosen = label
  sheet.open()
  void askNames().then((names) => {
    can = names
    sheet.paint()
  }).catch(() => {})
}

export const needsCare = ({ state }: OwnName): boolean => state === 'grace' || state === 'lapsed'
const isUnderWay = ({ state }: OwnName): boolean => state === 'registering'
const rank = (name: OwnName): number => (name.main ? 0 : needsCare(name) ? 1 : isUnderWay(name) ? 2 : 3)
export const myNicks = (): OwnName[] => namesState().names
  .filter(({ zone, state }) => zone === 'nick' && state !== 'lost').sort((a, b) => rank(a) - rank(b) || (a.label < b.label ? -1 : 1))

/** A row has room for a few words. */
export function standingOf(name: OwnName): string {
  const end = (name.expiresAt ?? 0) * 1000
  switch (name.state) {
    case 'registering': return t(STEP_NAMES[progressOf(name)?.step ?? 0])
    case 'grace': return t('ns.st.graceShort', { date: dayAndMonth(end) })
    case 'lapsed': return t('ns.st.lapsed', { date: dayAndMonth(freeFrom(name)) })
    case 'lost': return ''
    case 'lease': return end ? t('ns.st.lease', { date: fullDate(end) }) : ''
    default: return name.state satisfies never
  }
}

function card(): TemplateResult {
  const name = myNicks().find(({ label }) => label === chosen)
  return html`<div class="card">${name ? page(name) : list()}</div>`
}

function list(): TemplateResult {
  const mine = myNicks()
  const { network } = namesState()
  return html`
    ${head(ID, t('ns.nicks.title'))}
    ${mine.length ? html`<div class="group">${mine.map(row)}</div>` : html`
      <div class="empty">${icon('at')}<h3>${t('ns.nicks.emptyTitle')}</h3><p>${t(namesState().requests ? 'ns.nick.lead' : 'ns.nick.leadPlain')}</p></div>`}
    ${network === 'tooFew' ? nothing : syncFold()}
    <div class="actions foot">
      <button class="btn ${mine.length ? '' : 'primary'} wide" type="button" @click=${() => openNick()}>${icon('plus')}<span>${t('ns.nicks.new')}</span></button>
    </div>`
}

const row = (name: OwnName): TemplateResult => html`
  <button class="row" type="button" @click=${() => (isUnderWay(name) ? openNick(name.label) : turnTo(name.label))}>
    <span class="tile" style="--hue:275">${isUnderWay(name) ? ring(name) : icon('at')}</span>
    <span class="words"><span>${written(`@${name.label}`)}</span><span>${[name.main && myNicks().length > 1 ? t('ns.nicks.main') : '', standingOf(name)].filter(Boolean).join(' · ')}</span></span>
    ${needsCare(name) ? html`<i class="care" role="img" aria-label=${t('ns.a11y.attention')}></i>` : nothing}
    ${icon('chevron')}
  </button>`

function turnTo(label?: string): void {
  saveAbout()
  chosen = label
  sheet.paint()
}

function page(name: OwnName): TemplateResult {
  const { label, reach, main, state } = name
  return html`
    ${head(ID, written(`@${label}`), () => turnTo())}
    ${status(name)}
    ${shareRow(label)}
    <p class="hint">${t('ns.nick.notShared')}</p>
    ${can.setReach ? html`${reachChoice('nicksReach', reach, (next) => void setReach(name, next))}${whileInvisible(reach)}` : nothing}
    ${can.setAbout ? html`
      <div class="labelled">
        <label for="nickAbout">${t('ns.nick.about')}</label>
        <textarea class="field" id="nickAbout" rows="2" dir="auto" maxlength=${ABOUT_CHARS} placeholder=${t('ns.nick.aboutPh')}
          .value=${live(about?.label === label ? about.text : name.about)} @input=${(event: Event) => typeAbout(label, (event.target as HTMLTextAreaElement).value)}></textarea>
      </div>` : nothing}
    ${name.unpublished ? html`<p class="hint">${t('ns.nick.within24')}</p>` : nothing}
    ${can.setAutoRenew && state === 'lease' ? html`
      <div class="group"><label class="row"><span class="words"><span>${t('ns.dom.autoRenew')}</span>
        ${name.autoRenew || !name.expiresAt ? nothing : html`<span>${t('ns.renewOff', { date: fullDate(freeFrom(name)) })}</span>`}</span>
        <input class="switch" type="checkbox" role="switch" .checked=${live(name.autoRenew)} @change=${(event: Event) => void setRenewal(name, (event.target as HTMLInputElement).checked)}></label></div>`
      : nothing}
    ${can.setMain && !main && myNicks().length > 1 ? html`
      <button class="btn" type="button" @click=${() => void makeMain(label)}>${t('ns.nicks.makeMain')}</button>` : nothing}
    <p class="hint">${t('ns.nick.backup')}</p>`
}

function status(name: OwnName): TemplateResult {
  const end = (name.expiresAt ?? 0) * 1000
  if (isUnderWay(name)) return progressBar(name)
  if (name.state === 'lease') return standingOf(name) ? line('clock', standingOf(name)) : html``
  if (name.state === 'lapsed') return line('warning', standingOf(name), 'warn')
  return html`
    <div class="lines">
      ${line('warning', standingOf(name), 'warn')}
      <p class="hint">${t('ns.st.grace', { date2: dayAndMonth(end + GRACE_MS) })}</p>
      ${can.renew ? html`<button class="btn primary wide" type="button" @click=${() => void act((names) => names.renew?.(`@${name.label}`))}>${t('ns.btn.renew')}</button>` : nothing}
    </div>`
}

/** When anybody can take it. */
const freeFrom = ({ expiresAt = 0 }: OwnName): number => releaseAt(expiresAt) * 1000

function whileInvisible(reach: Reach): TemplateResult {
  if (!nsGates().invisible || reach === 'ignore') return html``
  return line('eye', t(reach === 'addr' ? 'ns.nick.addrInvisible' : 'ns.nick.invisible'))
}

async function setReach({ label, reach }: OwnName, next: Reach): Promise<void> {
  const isSure = next === reach || next !== 'addr'
    || await uiConfirm(`${t('ns.nick.addrTitle')}\n\n${t('ns.nick.addrWarn')}`, { ok: t('ns.nick.addrOn'), danger: true })
  if (isSure && next !== reach) await act((names) => names.setReach?.(`@${label}`, next))
  sheet.paint()
}

async function setRenewal(name: OwnName, on: boolean): Promise<void> {
  const isSure = on || await uiConfirm(`${t('ns.renewOffTitle')}\n\n${t('ns.dom.offConfirm', { name: `@${name.label}`, date: fullDate(freeFrom(name)) })}`, {
    ok: t('ns.renewOffBtn'), danger: true,
  })
  if (isSure) await act((names) => names.setAutoRenew?.(`@${name.label}`, on))
  sheet.paint()
}

async function makeMain(label: string): Promise<void> {
  if (await act((names) => names.setMain?.(`@${label}`))) toast(t('ns.nicks.madeMain', { name: `@${label}` }))
}

/** Relays take few new versions of a profile: what is typed is gathered. */
function typeAbout(label: string, text: string): void {
  clearTimeout(about?.pause)
  about = { label, text, pause: setTimeout(saveAbout, ABOUT_PAUSE_MS) }
}

/** Also when the sheet closes right after the last letter. */
function saveAbout(): void {
  if (!about) return
  const { label, text, pause } = about
  clearTimeout(pause)
  about = undefined
  void act((names) => names.setAbout?.(`@${label}`, text.slice(0, ABOUT_CHARS)))
}

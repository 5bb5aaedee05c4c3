/** A new username: the field, one line on how things stand, who may reach me, one button; then the bar, until it is there. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { el, icon } from '../../kit/index.view.ts'
import { FREE_TIER, tierOf } from '../../registry/index.ts'
import { namesMoved, namesState } from '../now.ts'
import type { OwnName, Reach } from '../types.ts'
import { labelTrouble, typedLabel } from './label.ts'
import { progressBar } from './progress.view.ts'
import { reachChoice } from './reach.view.ts'
import { roughly } from './figures.ts'
import { reasonText, troubleOf, warningTexts } from './reasons.ts'
import { act, askNames, head, line, makeSheet, shareRow, written, type Sheet } from './sheet.view.ts'
import { isSynced, syncBlock, syncWait } from './sync.view.ts'

const ID = 'mNick'
const PAUSE_MS = 300
/** Shorter names are paid. */
/** So many relays bring a name to its end by themselves. */
const ENOUGH = 3

interface Offer {
  label: string
  price: string
  keep: string
  warn: readonly string[]
  etaMs: number
}

let sheet: Sheet
let text = ''
let availability: 'none' | 'checking' | 'free' | 'taken' | 'unknown' = 'none'
let reach: Reach | undefined
/** The button was pressed before that question was answered. */
let asked = false
/** What a short name costs, as it was answered. Nothing was paid yet. */
let offer: Offer | undefined
let isAsking = false
/** The name whose way the sheet shows. */
let followed: string | undefined
let pause: ReturnType<typeof setTimeout> | undefined

export function makeNewNick(): void {
  sheet = makeSheet(ID, card, () => {
    clearTimeout(pause)
    void askNames().then((names) => names.prepare?.(null)).catch(() => {})
    letGo()
  })
  tellWhatBecame()
}

/** `label`: a name that is on its way already. */
export function openNick(label?: string): void {
  text = label ?? ''
  followed = label
  availability = 'none'
  reach = namesState().requests ? 'accept' : undefined
  asked = isAsking = false
  offer = undefined
  sheet.open()
  el<HTMLInputElement>('nickField')?.focus()
}

const find = (label: string | undefined): OwnName | undefined => namesState().names.find((name) => name.zone === 'nick' && name.label === label)

/** What ended without the name was read by now. */
function letGo(): void {
  const name = find(followed)
  if (name && (name.state === 'lost' || name.claim?.failed)) void askNames().then((names) => names.dismiss(`@${name.label}`)).catch(() => {})
  followed = undefined
}

function typed(event: Event): void {
  letGo()
  text = (event.target as HTMLInputElement).value
  const { label } = typedLabel(text)
  const isGood = !!label && !labelTrouble(label)
  clearTimeout(pause)
  availability = isGood ? 'checking' : 'none'
  if (isGood) pause = setTimeout(() => void look(label), PAUSE_MS)
  else void askNames().then((names) => names.prepare?.(null)).catch(() => {})
  sheet.paint()
}

async function look(label: string): Promise<void> {
  const names = await askNames().catch(() => undefined)
  const found = await names?.available(`@${label}`).catch(() => 'unknown' as const) ?? 'unknown'
  if (label !== typedLabel(text).label || !sheet.isOpen()) return
  availability = found
  // The work begins while its person still thinks about it.
  names?.prepare?.(found === 'free' && isFree(label) && isSynced() ? `@${label}` : null)
  sheet.paint()
}

const isFree = (label: string): boolean => tierOf(label) === FREE_TIER

async function take(event: Event): Promise<void> {
  event.preventDefault()
  const { label } = typedLabel(text)
  if (!canTake(label)) return
  if (!reach) {
    asked = true
    sheet.paint()
    el('nickReach')!.scrollIntoView({ block: 'center', behavior: 'smooth' })
    return el('nickReach')!.querySelector<HTMLElement>('input')!.focus()
  }
  await register(label, reach)
}

/** The first press on a short name only asks for its price; the one on the price pays it, with all that stands there. */
async function register(label: string, chosen: Reach, agreed?: readonly string[]): Promise<void> {
  if (isAsking) return
  isAsking = true
  followed = label
  sheet.paint()
  const answer = await askNames().then((names) => names.nsRegister({ label, reach: chosen, ...(agreed && { pay: { ack: agreed } }) })).catch(() => ({ err: 'generic' }))
  isAsking = false
  if (!find(label)) followed = undefined
  offer = 'price' in answer && typedLabel(text).label === label ? { label, ...(answer as unknown as Omit<Offer, 'label'>) } : undefined
  const trouble = offer ? undefined : troubleOf(answer)
  if (trouble) toast(trouble)
  sheet.paint()
}

const canTake = (label: string): boolean => !isAsking && ['free', 'unknown'].includes(availability) && isSynced()

function card(): TemplateResult {
  const name = find(followed)
  if (name?.state === 'registering' && !name.claim?.failed) return underWay(name)
  if (name && name.state !== 'lost' && !name.claim?.failed) return done(name)
  if (offer) return priced(offer)
  if (namesState().network === 'tooFew') {
    return html`<div class="card">${head(ID, t('ns.nicks.new'))}${line('info', t('ns.nick.tooFew'))}
      <div class="actions foot"><button class="btn primary" type="button" data-close>${t('common.done')}</button></div></div>`
  }
  return form(name)
}

function priced({ label, price, keep, warn, etaMs }: Offer): TemplateResult {
  return html`
    <div class="card">
      ${head(ID, t('ns.nicks.new'))}
      <p class="claimed">${written(`@${label}`)}</p>
      <p class="claimed">${t('ns.reg2.price', { v: price })}</p>
      <p class="hint">${t('ns.reg2.keep', { v: keep })}</p>
      ${etaMs ? html`<p class="hint">${t('ns.reg2.proofTime', { time: roughly(etaMs / 1000) })}</p>` : nothing}
      <div class="lines">${warningTexts(warn).map((one) => line('warning', one, 'warn'))}</div>
      <div class="actions foot">
        <button class="btn" type="button" ?disabled=${isAsking} @click=${() => {
          offer = undefined
          sheet.paint()
        }}>${t('common.cancel')}</button>
        <button class="btn primary" type="button" ?disabled=${isAsking} @click=${() => void register(label, reach!, warn)}>${t('ns.reg2.payBtn')}</button>
      </div>
    </div>`
}

function form(lost: OwnName | undefined): TemplateResult {
  const { label, upper } = typedLabel(text)
  const isWaiting = !isSynced()
  return html`
    <form class="card" @submit=${(event: Event) => void take(event)}>
      ${head(ID, t('ns.nicks.new'))}
      <p class="hint">${t(namesState().requests ? 'ns.nick.lead' : 'ns.nick.leadPlain')}</p>
      <div class="labelled">
        <label class="field at" dir="ltr"><span aria-hidden="true">@</span><input id="nickField" type="text" maxlength="80" autocomplete="off"
          autocapitalize="none" autocorrect="off" spellcheck="false" enterkeyhint="done" placeholder=${t('ns.nick.ph')} aria-label=${t('ns.nick.title')}
          aria-describedby="nickSaid" .value=${live(text)} @input=${typed}></label>
        <div id="nickSaid" role="status">${lost ? line('warning', reasonText(lost.claim?.failed ?? 'taken'), 'warn') : standing(label)}</div>
        ${upper ? html`<p class="hint">${t('ns.caseHint')}</p>` : nothing}
      </div>
      ${reachChoice('nickReach', reach, (next) => {
        reach = next
        asked = false
        sheet.paint()
      }, asked)}
      ${reach === 'addr' ? html`<p class="hint">${t('ns.nick.addrWarn')}</p>` : nothing}
      ${isWaiting ? syncBlock() : isAsking && !isFree(label) ? line('wait', t('ns.reg2.asking')) : isFree(label) || !label ? html`<p class="hint">${t('ns.freeHint.nick')}</p>` : nothing}
      <div class="actions foot">
        <button class="btn primary wide" type="submit" ?disabled=${!canTake(label)}>${t(label && !isFree(label) ? 'ns.btn.register' : 'ns.btn.free')}</button>
        ${isWaiting ? html`<p class="hint">${syncWait()}</p>` : nothing}
      </div>
    </form>`
}

/** The one line below the field. */
function standing(label: string): TemplateResult {
  const trouble = labelTrouble(label)
  if (trouble) return line('warning', t(trouble), 'warn')
  if (!label) return html`<p class="hint">${t('ns.rules')}</p>`
  if (availability === 'taken') return line('warning', t('ns.st.taken'), 'warn')
  if (availability === 'checking') return line('wait', t('ns.st.checking'))
  if (!isFree(label) && availability === 'free') return line('check', t('ns.nick.paid'), 'good')
  return availability === 'free' ? line('check', t('ns.st.free'), 'good') : line('info', t('ns.st.freePwa'))
}

function underWay(name: OwnName): TemplateResult {
  const isSafe = name.claim?.step === 'confirming' || (name.claim?.took?.[0] ?? 0) >= ENOUGH
  return html`
    <div class="card">
      ${head(ID, t('ns.nicks.new'))}
      <p class="claimed">${written(`@${name.label}`)}</p>
      ${progressBar(name)}
      ${name.claim?.keepOpen ? nothing : html`<p class="hint">${t(isSafe ? 'ns.st.onItsWay' : 'ns.st.confirmingPwa')}</p>`}
      <div class="actions foot">
        ${name.claim?.step === 'work' ? html`<button class="btn" type="button" @click=${() => void cancel(name)}>${t('common.cancel')}</button>` : nothing}
        <button class="btn primary" type="button" data-close>${t('common.close')}</button>
      </div>
    </div>`
}

async function cancel({ label }: OwnName): Promise<void> {
  if (!(await act((names) => names.cancel(`@${label}`)))) return
  followed = undefined
  availability = 'unknown'
  toast(t('ns.queueCanceled'))
  sheet.paint()
}

const done = ({ label }: OwnName): TemplateResult => html`
  <div class="card">
    ${head(ID, t('ns.nicks.new'))}
    <div class="person">
      <span class="seal">${icon('check')}</span>
      <p class="claimed" role="status">${t('ns.done', { name: `@${label}` })}</p>
    </div>
    ${shareRow(label)}
    <p class="hint">${t('ns.nick.notShared')}</p>
    <div class="actions foot"><button class="btn primary wide" type="button" data-close>${t('common.done')}</button></div>
  </div>`

/** Whoever looks elsewhere meanwhile is told. */
function tellWhatBecame(): void {
  const before = new Map<string, OwnName['state']>()
  namesMoved.on(() => {
    for (const { label, zone, state } of namesState().names) {
      if (zone !== 'nick') continue
      if (before.get(label) === 'registering' && state === 'lease' && !(sheet.isOpen() && followed === label)) toast(t('ns.done', { name: `@${label}` }))
      before.set(label, state)
    }
  })
}

/** What happened to the money, and what helps when something did not arrive. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { t } from '../../base/text.ts'
import { hhmm } from '../../base/time.ts'
import { icon, type IconName } from '../../kit/index.view.ts'
import { count, line, withUnit } from '../../names/screens/index.view.ts'
import { dateSepLabel, dayKey } from '../../store/index.ts'
import type { HistoryLine } from '../record.ts'
import {
  button, cancel, codeBox, codeField, ending, failed, field, isHidden, leadTo, money, paint, pane, spend, standing, state, turnTo, typedAmount, wallet,
} from './desk.view.ts'

const KINDS = {
  pay: 'ns.w2.h.out', gift: 'ns.w2.h.vOut', claim: 'ns.w2.h.claim', received: 'ns.w2.h.in', gift_in: 'ns.w2.h.vIn', reward: 'ns.w2.h.reward',
  refund: 'ns.w2.h.refund',
} as const satisfies Record<HistoryLine['kind'], string>
const STATES = { flight: 'ns.w2.h.flight', final: 'common.done', lost: 'ns.w2.h.lost' } as const satisfies Record<HistoryLine['state'], string>
const NEWEST = 5
const ZERO = '0,00'

export const titleOf = (id: string): string | undefined => {
  const entry = find(id)
  return entry && t(KINDS[entry.kind])
}
const find = (id: string): HistoryLine | undefined => state().history.find((entry) => String(entry.id) === id)
const signed = ({ dir, v }: HistoryLine): string => (isHidden() ? '' : dir === 'out' ? '−' : '+') + money(v)
const signOf = ({ dir, kind }: HistoryLine): IconName => (kind === 'gift' || kind === 'gift_in' ? 'ticket' : dir === 'out' ? 'send' : 'arrow')
const day = (seconds: number): string => dateSepLabel(seconds * 1000)

const row = (entry: HistoryLine, withDay: boolean): TemplateResult => html`
  <button class="row" type="button" @click=${() => turnTo('entry', { about: String(entry.id), back: pane.name })}>
    <span class="tile" style="--hue:${entry.dir === 'out' ? 250 : 150}">${icon(signOf(entry))}</span>
    <span class="words"><span>${t(KINDS[entry.kind])}</span><span>${withDay ? `${day(entry.at)} · ` : ''}${hhmm(entry.at * 1000)}${entry.state === 'final' ? '' : ` · ${t(STATES[entry.state])}`}</span></span>
    <span class="value ${entry.dir}">${withUnit(signed(entry), false)}</span>
  </button>`

const waiting = (): TemplateResult[] => state().waiting.map(({ at }) => line('ticket', `${t('ns.w2.vWait')} · ${day(at)} · ${hhmm(at * 1000)}`))

export function recent(): TemplateResult {
  const { history, isHistoryOn, waiting: codes } = state()
  return html`
    <section class="block">
      <h3 class="group-title">${t('ns.w2.h.recent')}</h3>
      ${waiting()}
      ${isHistoryOn ? history.length ? html`<div class="group">${history.slice(0, NEWEST).map((entry) => row(entry, true))}</div>`
        : codes.length ? nothing : html`<p class="group-hint">${t('ns.w2.what')}</p>` : off()}
      <button class="btn quiet" type="button" @click=${() => turnTo('history')}>${t('ns.w2.h.all')}</button>
    </section>`
}

const off = (): TemplateResult => html`
  <p class="group-hint">${t('ns.w2.h.off')}</p>
  <button class="btn quiet" type="button" @click=${() => leadTo('sec')}>${t('ns.w2.h.offLink')}</button>`

export function history(): TemplateResult {
  const { history: entries, isHistoryOn } = state()
  const days = new Map<string, HistoryLine[]>()
  for (const one of entries) {
    const key = String(dayKey(one.at * 1000))
    days.set(key, [...days.get(key) ?? [], one])
  }
  return html`
    ${waiting()}
    ${isHistoryOn ? entries.length ? nothing : html`<p class="hint">${t('ns.w2.h.empty')}</p>` : off()}
    ${[...days.values()].map((those) => html`<section class="block"><h3 class="group-title">${day(those[0]!.at)}</h3><div class="group">${those.map((entry) => row(entry, false))}</div></section>`)}
    <div class="group">
      <button class="row" type="button" @click=${() => turnTo('receipt', { back: 'history' })}><span class="words">${t('ns.w2.notArrived')}</span>${icon('chevron')}</button>
      <button class="row" type="button" @click=${() => turnTo('search', { back: 'history', amount: '1000' })}><span class="words">${t('ns.w2.deep')}</span>${icon('chevron')}</button>
    </div>`
}

export function entry(): TemplateResult {
  const shown = find(pane.about)
  if (!shown) return html`<p class="hint">${t('ns.w2.h.empty')}</p>`
  const { dir, fee, to, memo, kind, at } = shown
  const facts = [
    [t('ns.w2.h.date'), `${day(at)} · ${hhmm(at * 1000)}`],
    // Of a paid name the sum is the price, with all that belongs to it.
    ...(dir === 'out' && kind !== 'claim' && fee && fee !== ZERO ? [[t('ns.w2.h.fee'), withUnit(money(fee))]] : []),
    ...(to ? [[t('ns.v.receive'), to]] : []), ...(memo ? [[t('ns.w2.h.memo'), memo]] : []),
  ]
  return html`
    <p class="sum ${dir}">${withUnit(signed(shown))}</p>
    <p class="hint middle">${t(STATES[shown.state])}</p>
    <div class="group">${facts.map(([label, value]) => html`<div class="row"><span class="words">${label}</span><bdi class="value">${value}</bdi></div>`)}</div>
    ${kind === 'pay' && to && shown.state !== 'lost' ? ownReceipt() : nothing}
    <p class="error" role="alert">${pane.error}</p>`
}

/** In one press: the line keeps all that a receipt is made of. */
const ownReceipt = (): TemplateResult => (pane.made
  ? html`${codeBox(t('ns.w2.h.notSeen'), pane.made)}<p class="hint">${t('ns.w2.h.give')}</p>`
  : html`<div class="group"><button class="row" type="button" @click=${makeReceipt}>
      <span class="tile" style="--hue:60">${icon('warning')}</span><span class="words">${t('ns.w2.h.notSeen')}</span>${icon('chevron')}</button></div>`)

async function makeReceipt(): Promise<void> {
  const mine = pane
  const answer = await wallet().historyReceipt(Number(mine.about))
  if (mine !== pane) return
  if ('ok' in answer) mine.made = answer.code
  else if (answer.err === 'notfound') mine.error = t('ns.w2.h.wait')
  else failed(answer)
  paint()
}

export const receipt = (): TemplateResult => (pane.made ? html`
  ${codeBox(t('ns.w2.notArrived'), pane.made)}
  <p class="hint">${t('ns.w2.receipt')}</p>
  ${ending(button(t('common.done'), () => turnTo('home'), 'primary'))}` : html`
  <p class="hint">${t('ns.w2.receiptHint')}</p>
  ${codeField(t('ns.w2.codePh'))}
  ${field('amount', t('ns.w2.amount'), 'decimal')}
  ${field('memo', t('ns.w2.memo'))}
  ${standing()}
  ${ending(cancel('history'), button(t('ns.w2.next'), findReceipt, 'primary', !pane.code.trim() || !pane.amount.trim()))}`)

async function findReceipt(): Promise<void> {
  const mine = pane
  const amount = typedAmount(mine.amount)
  if (!amount) {
    mine.error = t('ns.w2.amountBad')
    return paint()
  }
  const answer = await wallet().receipt({ code: mine.code.trim(), amount, memo: mine.memo })
  if (mine !== pane) return
  if ('ok' in answer) mine.made = answer.code
  else failed(answer)
  paint()
}

export const search = (): TemplateResult => html`
  ${field('amount', t('ns.w2.deepN'), 'numeric')}
  ${standing()}
  <div role="status">${pane.found === undefined ? nothing : line('check', t('ns.w2.deepDone', { n: count(pane.found) }), 'good')}</div>
  ${ending(cancel('history'), button(t('ns.w2.deep'), lookDeeper, 'primary', !/^\d{1,6}$/.test(pane.amount.trim()) || pane.busy !== undefined))}`

async function lookDeeper(): Promise<void> {
  const mine = pane
  delete mine.found
  const answer = await spend(() => wallet().deepScan(Number(mine.amount.trim())))
  if (answer && 'found' in answer) mine.found = answer.found
  paint()
}

/** The servers of a domain: one more by its code, and the sheet that takes their keys back. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { el, icon } from '../../kit/index.view.ts'
import { nsRefOf } from '../gates.ts'
import { namesState } from '../now.ts'
import type { Done, NamesRoom, OwnName } from '../types.ts'
import { codeField, codeTrouble, saidOf } from './code.view.ts'
import { reasonText } from './reasons.ts'
import { askNames, head, line, makeSheet, written, type Sheet } from './sheet.view.ts'

const find = (ref: string): OwnName | undefined => namesState().names.find((name) => nsRefOf(name) === ref)
const why = (err: string): string => (codeTrouble(err) ? t(codeTrouble(err)!) : reasonText(err))
const asked = (step: (names: NamesRoom) => Promise<Done> | undefined): Promise<Done> =>
  askNames().then(step).then((done) => done ?? { err: 'unsupported' }).catch(() => ({ err: 'generic' }))

/** One sheet with a code in it. What is typed for one name never goes along with the next. */
interface Box {
  ref: string
  code: string
  /** What the last press met. */
  err: string
  isBusy: boolean
}
const fresh = (ref = ''): Box => ({ ref, code: '', err: '', isBusy: false })

// A new server

let adding: Sheet
let server = fresh()

export function makeNewServer(): void {
  adding = makeSheet('mTarget', newServer, () => void (server = fresh()))
}
export function openServer(ref: string): void {
  server = fresh(ref)
  adding.open()
  el('targetCode')?.focus()
}

function newServer(): TemplateResult {
  const { ref, code, err, isBusy } = server
  const { key, said } = saidOf(code, 'op')
  const isFull = (find(ref)?.servers?.lanes.length ?? 0) >= 4
  return html`
    <form class="card" @submit=${(event: Event) => {
      event.preventDefault()
      if (key && !err) void trust(key)
    }}>
      ${head('mTarget', t('ns.tg.title'))}
      ${ref ? html`<p class="sub">${t('ns.tg.for', { name: ref })}</p>` : nothing}
      <p class="hint">${t('ns.tg.pasteTrust')}</p>
      ${codeField('targetCode', t('ns.tg.trustPh'), code, (next) => {
        server = { ...server, code: next, err: '' }
        adding.paint()
      })}
      ${err ? html`<div role="status">${line('warning', why(err), 'warn')}</div>` : code.trim() ? said : isFull ? line('info', t('ns.tg.errMaxLanes')) : nothing}
      <div class="actions foot">
        <button class="btn" type="button" data-close>${t('common.cancel')}</button>
        <button class="btn primary" type="submit" ?disabled=${!key || !!err || isBusy}>${t('ns.tg.trustBtn')}</button>
      </div>
    </form>`
}

async function trust(key: string): Promise<void> {
  const mine = server
  mine.isBusy = true
  adding.paint()
  const done = await asked((names) => names.trust?.(mine.ref, mine.code))
  if (mine !== server) return
  if ('err' in done) {
    Object.assign(mine, { isBusy: false, err: done.err })
    return adding.paint()
  }
  adding.close()
  toast(t('ns.tg.trusted', { kid: key }))
}

// Their keys

let keys: Sheet
let renewer = fresh()
let isRenewerOpen = false
/** The server whose key could not be taken back: it stays there until one could. */
let unrevoked: { lane: number; key: string } | undefined

export function makeKeys(): void {
  keys = makeSheet('mNameKeys', theirKeys, () => void (renewer = fresh()))
}
export function openKeys(ref: string): void {
  renewer = fresh(ref)
  isRenewerOpen = false
  unrevoked = undefined
  keys.open()
}

function theirKeys(): TemplateResult {
  const name = find(renewer.ref)
  if (!name) return html`<div class="card">${head('mNameKeys', t('ns.key.lanes'))}</div>`
  const lanes = name.servers?.lanes ?? []
  const isStill = unrevoked && lanes.some(({ lane }) => lane === unrevoked!.lane)
  return html`
    <div class="card">
      ${head('mNameKeys', t(name.zone === 'nick' ? 'ns.key.renewer' : 'ns.key.lanes'))}
      <p class="sub">${written(renewer.ref)}</p>
      ${name.zone === 'nick' ? nothing : lanes.length ? html`<div class="group">${repeat(lanes, ({ lane }) => lane, ({ lane, key }) => html`
        <div class="row">
          <span class="tile" style="--hue:200">${icon('storage')}</span>
          <span class="words"><span>${t('ns.key.laneKid', { kid: key })}</span><span>${t('ns.key.laneSub')}</span></span>
          <button class="btn small" type="button" aria-label="${t('ns.key.revoke')}: ${t('ns.key.laneKid', { kid: key })}" @click=${() => void revoke(lane, key)}>${t('ns.key.revoke')}</button>
        </div>`)}</div>` : html`<p class="hint">${t('ns.key.noLanes')}</p>`}
      ${isStill ? html`<div role="alert">${line('warning', t('ns.key.revokeFail', { kid: unrevoked!.key }), 'warn')}</div>` : nothing}
      ${delegate(name)}
      <div class="actions foot"><button class="btn" type="button" data-close>${t('common.done')}</button></div>
    </div>`
}

function delegate({ servers }: OwnName): TemplateResult {
  const { code, err, isBusy } = renewer
  const hint = html`<p class="hint">${t('ns.key.renewerHint')}</p>`
  const held = servers?.renewer ? line('key', t('ns.key.laneKid', { kid: servers.renewer })) : nothing
  if (!isRenewerOpen) {
    return html`${held}<button class="btn" type="button" @click=${() => {
      isRenewerOpen = true
      keys.paint()
      el('renewerCode')?.focus()
    }}>${icon('shield')}<span>${t('ns.key.renewer')}</span></button>${hint}`
  }
  return html`
    ${held}${hint}
    ${codeField('renewerCode', t('ns.key.codePh'), code, (next) => {
      renewer = { ...renewer, code: next, err: '' }
      keys.paint()
    })}
    ${err ? html`<div role="status">${line('warning', why(err), 'warn')}</div>` : nothing}
    <button class="btn" type="button" ?disabled=${!code.trim() || isBusy} @click=${() => void setRenewer()}>${t('ns.tg.trustBtn')}</button>`
}

async function revoke(lane: number, key: string): Promise<void> {
  const done = await asked((names) => names.revoke?.(renewer.ref, lane))
  unrevoked = 'err' in done ? { lane, key } : undefined
  if (!unrevoked) toast(t('ns.key.revoked'))
  keys.paint()
}

async function setRenewer(): Promise<void> {
  const mine = renewer
  mine.isBusy = true
  const done = await asked((names) => names.setRenewer?.(mine.ref, mine.code))
  if (mine !== renewer) return
  mine.isBusy = false
  if ('err' in done) mine.err = done.err
  else {
    renewer = fresh(mine.ref)
    isRenewerOpen = false
    toast(t('ns.key.renewerSet'))
  }
  keys.paint()
}

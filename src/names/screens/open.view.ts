/** Somebody's name: who is behind it, how sure that is, and the one thing to do about it. */
import { html, nothing, type TemplateResult } from 'lit-html'
import { enc } from '../../base/bytes.ts'
import { toast } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { addContact, readCard, selectContact } from '../../contacts/index.ts'
import { shell } from '../../base/shell.ts'
import { copyText, icon } from '../../kit/index.view.ts'
import { state } from '../../state/state.ts'
import { colorOfKey, linkParse } from '../../store/index.ts'
import { hasSiteWindow } from '../sites/window.ts'
import type { NameResult } from '../types.ts'
import { fullDate } from './figures.ts'
import { isUnderWay, mine } from './lease.view.ts'
import { openNicks } from './nicks.view.ts'
import { act, askNames, head, line, makeSheet, written, type Sheet } from './sheet.view.ts'
import { openSiteCard } from './site.view.ts'

interface Opened {
  name: string
  isNick: boolean
  /** Of a site. */
  path: string
  /** Their own link, or one that somebody sent. */
  isOwn: boolean
  /** Why its site did not open. */
  site?: string
  found?: NameResult
  request?: 'sending' | 'sent'
}

const ID = 'mNameOpen'
let sheet: Sheet
/** Replaced by the next name: an answer for the one before is no news any more. */
let shown: Opened = { name: '', isNick: true, path: '', isOwn: false }

export function makeNameCard(): void {
  sheet = makeSheet(ID, card, () => { shown = { ...shown } })
}

/** Looks the name up. Somebody who is known opens at once. `isOwn`: the person wrote it, or picked it among their own things. */
export async function openName(text: string, isOwn = false): Promise<void> {
  const link = linkParse(text)
  if (!link?.ok || link.kind !== 'name') return toast(t('addr.invalid'))
  const name = link.canon
  const isNick = link.zone === 'nick'
  if (isNick && mine('nicks').some((one) => one.label === link.label && !isUnderWay(one))) return openNicks(link.label)
  const { path } = link
  if (!isNick && hasSiteWindow()) return offerSite(name, path, isOwn)
  const opened: Opened = shown = { name, isNick, path, isOwn }
  sheet.open()
  const names = await askNames().catch(() => undefined)
  if (opened !== shown) return
  const known = isNick ? names?.personOf(name) : undefined
  if (known && state.contacts[known]) return openChat(known)
  const found: NameResult = await names?.resolveName(name).catch(() => undefined) ?? { kind: 'offline', meta: {} }
  if (opened !== shown) return
  const { contact, warn } = found.meta
  if (isNick && contact && state.contacts[contact] && !warn?.includes('newOwner')) return openChat(contact)
  opened.found = found
  sheet.paint()
}

/** A site that somebody else leads to says first what it is. */
async function offerSite(name: string, path: string, isOwn: boolean): Promise<void> {
  if (isOwn && (!path || path === '/')) return openSite(name, path, 'saved')
  const canSignIn = await askNames().then((names) => names.canSignIn?.()).catch(() => false)
  openSiteCard(name, path, ({ login }) => void openSite(name, path, login), canSignIn === true)
}

/** In the shell's window; whoever has none, or meets an obstacle, reads why. */
export async function openSite(name: string, path: string, login: boolean | 'saved' = false): Promise<void> {
  const answer = await askNames().then((names) => names.openSite?.(name, path, login)).catch(() => ({ err: 'generic' }))
  if (answer === true) return
  shown = { name, isNick: false, path, isOwn: true, site: answer ? answer.err : hasSiteWindow() || shell() ? 'soon' : 'browser' }
  sheet.open()
  sheet.paint()
}

function openChat(key: string): void {
  sheet.close()
  selectContact(key)
}

/** The username is what this device calls them, until somebody finds a better one. */
function add({ name, found }: Opened): void {
  const trouble = addContact(found!.addr!, name)
  if (trouble) toast(trouble)
  else sheet.close()
}

async function ask(opened: Opened): Promise<void> {
  opened.request = 'sending'
  sheet.paint()
  const sent = await act((names) => names.ask?.(opened.found!.cap, ''))
  if (sent) opened.request = 'sent'
  else delete opened.request
  sheet.paint()
}

const SITE_TROUBLES: Readonly<Record<string, string>> = {
  browser: 'ns.site.pwa', soon: 'ns.site.soon', noExit: 'ns.site.noExit', noSite: 'ns.site.noTarget', offline: 'ns.err.noNet', relays: 'ns.err.oneRelay',
}

const UNPROVEN: Readonly<Record<string, string>> = { outdated: 'ns.err.outdated', relays: 'ns.err.fewRelays', clock: 'ns.err.clock' }

function card(): TemplateResult {
  const { name, isNick, found, site, path } = shown
  if (site) {
    return frame(said('info', t(SITE_TROUBLES[site] ?? 'ns.err.generic')), site === 'browser' ? html`
      ${closing('common.cancel')}<button class="btn primary" type="button" @click=${async () => {
        toast((await copyText(`zelna://${name}${path}`)) ? t('ns.linkCopied') : t('ns.err.generic'))
        sheet.close()
      }}>${t('ns.btn.copyLink')}</button>` : closing('common.done', true))
  }
  // Nothing to press where the answer puts its own button: a thumb on its way would press that.
  if (!found) return frame(html`${isNick ? face(name) : nothing}<div class="looking" role="status">${line('wait', t('ns.open.finding', { name }))}</div>`, nothing)
  switch (found.kind) {
    case 'not_found': return frame(said('info', t(isNick ? 'ns.open.noUser' : 'ns.open.notFound', { name })), closing('common.done', true))
    case 'offline': return frame(said('warning', t('ns.open.unverified', { name })), again())
    case 'unverified': return frame(said('warning', t(UNPROVEN[found.why ?? ''] ?? 'ns.open.unverifiedBad', { name })), again())
    default: return isNick ? person(shown, found) : domain(shown, found)
  }
}

const frame = (body: TemplateResult, end: TemplateResult | typeof nothing): TemplateResult => html`
  <div class="card">${head(ID, written(shown.name))}${body}${end === nothing ? nothing : html`<div class="actions foot">${end}</div>`}</div>`

/** In the colour that their chat will have, once it is known whose name it is. */
const face = (name: string, key: Uint8Array = enc(name), words: unknown = nothing): TemplateResult => html`
  <div class="person"><span class="avatar large" style="--face:${colorOfKey(key)}" aria-hidden="true">${name[1]!.toUpperCase()}</span>${words}</div>`

const said = (sign: 'info' | 'warning', text: string): TemplateResult => html`<div role="status">${line(sign, text)}</div>`
const closing = (word: string, isMain = false): TemplateResult => html`<button class="btn ${isMain ? 'primary' : ''}" type="button" data-close>${t(word)}</button>`
const again = (): TemplateResult => html`
  <button class="btn primary" type="button" @click=${() => void openName(shown.name + shown.path, shown.isOwn)}>${icon('refresh')}<span>${t('ns.btn.retry')}</span></button>`

function person(opened: Opened, found: NameResult): TemplateResult {
  const { name, request } = opened
  const { about, display } = found.meta
  const behind = found.addr ? readCard(found.addr) : null
  return frame(html`
    ${face(name, behind?.sign, html`
      ${display ? html`<bdi class="title">${display}</bdi>` : nothing}
      ${about ? html`<p class="about" dir="auto">${about}</p>` : nothing}`)}
    <div class="lines">${proof(found)}${warnings(opened, found)}</div>
    ${found.addr || (found.cap && !request) ? html`<p class="hint">${t('ns.open.notIdentity')}</p>` : nothing}
    <div role="status">${request === 'sent' ? html`${line('check', t('ns.open.requestSent'), 'good')}<p class="hint">${t('ns.open.requestWhen')}</p>`
      : found.addr || found.cap ? nothing : line('info', t('ns.open.closed', { name }))}</div>`, deed(opened, found))
}

const domain = (opened: Opened, found: NameResult): TemplateResult => frame(html`
  <div class="lines">${proof(found)}${warnings(opened, found)}</div>
  ${found.site ? nothing : said('info', t('ns.site.noTarget'))}
  <div class="tools">
    <button class="btn" type="button" @click=${async () => toast((await copyText(opened.name)) ? t('ns.copied') : opened.name)}>${icon('copy')}<span>${t('ns.btn.copyName')}</span></button>
    ${found.site ? html`<button class="btn" type="button" @click=${() => void openSite(opened.name, opened.path, opened.isOwn ? 'saved' : false)}>${icon('globe')}<span>${t('ns.dom.open')}</span></button>` : nothing}
  </div>`, closing('common.done', true))

function deed(opened: Opened, found: NameResult): TemplateResult {
  if (found.addr) {
    return html`<button class="btn primary wide" type="button" @click=${() => add(opened)}>${icon('chat')}<span>${t('ns.open.addWrite')}</span></button>`
  }
  if (!found.cap || opened.request === 'sent') return closing('common.done', true)
  const isSending = opened.request === 'sending'
  return html`
    <button class="btn primary wide" type="button" ?disabled=${isSending} @click=${() => void ask(opened)}>
      ${isSending ? html`<i class="spinner"></i>` : icon('send')}<span>${t(isSending ? 'ns.open.sending' : 'ns.open.request')}</span></button>`
}

function proof({ meta: { since } }: NameResult): TemplateResult {
  return line('shield', since ? t('ns.open.anchors', { date: fullDate(since) }) : t('ns.open.anchorsNick'), 'good')
}

const WARNINGS = {
  newOwner: 'ns.open.newOwner', otherPerson: 'ns.open.otherPerson', young: 'ns.open.young', expired: 'ns.open.expired', stale: 'ns.open.stale',
  settling: 'ns.open.settling', minority: 'ns.open.minority',
} as const

function warnings({ name }: Opened, { kind, meta }: NameResult): TemplateResult[] {
  const marks = new Set(meta.warn)
  if (kind === 'grace') marks.add('expired')
  return Object.entries(WARNINGS).filter(([mark]) => marks.has(mark as keyof typeof WARNINGS)).map(([mark, key]) => line('warning',
    mark === 'newOwner' && meta.newOwnerSince ? t('ns.open.newOwnerSince', { name, date: fullDate(meta.newOwnerSince) })
      // Its owner cannot renew it any more.
      : mark === 'expired' && meta.releaseAt ? t('ns.st.lapsed', { date: fullDate(meta.releaseAt) })
      : t(key, { name: meta.contactName, n: meta.days ?? 0 }), 'warn'))
}

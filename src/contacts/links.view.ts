/** The links by which anybody can write first: shared, listed with who came by them, and taken back. */
import { html, nothing, render, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { toast, uiConfirm } from '../base/screens.ts'
import { t } from '../base/text.ts'
import { closeModal, copyText, el, hasTouch, icon, isNarrow, openModal } from '../kit/index.view.ts'
import type { Contact, PeerKey } from '../state/types.ts'
import { colorOf, formatTime, initials, nameOf } from '../store/index.ts'
import { pictureOver } from './avatars/face.view.ts'
import { personPicture } from './avatars/faces.ts'
import { showCardQR } from './card-qr.view.ts'
import { wlSyncProfile } from './profile.view.ts'
import { selectContact } from './select.ts'
import { linkName, mintWebLink, webLinks, webLinkText, wlCame, wlRevoke, type WebLink } from './weblinks.ts'

/** The link that shows its details. */
let unfolded: number | undefined

export function openLinks(): void {
  unfolded = undefined
  el<HTMLInputElement>('wlName')!.value = ''
  renderLinks()
  openModal('mLinks')
}

function renderLinks(): void {
  wlSyncProfile()
  const links = webLinks().toReversed()
  const list = html`<div class="group">${repeat(links, ({ label }) => label, linkItem)}</div>`
  render(links.length ? list : html`<p>${t('wl.empty')}</p>`, el('wlList')!)
}

function linkItem(link: WebLink): TemplateResult {
  const isOpen = link.label === unfolded
  const fold = (): void => {
    unfolded = isOpen ? undefined : link.label
    renderLinks()
  }
  return html`
    <div class="invite">
      <button class="row" type="button" aria-expanded=${isOpen} @click=${fold}>
        ${icon('globe')}
        <span class="words"><bdi>${linkName(link)}</bdi><span>${told(link)}</span></span>
        ${icon('chevron')}
      </button>
      ${isOpen ? details(link) : nothing}
    </div>`
}

function told(link: WebLink): string {
  const came = t('wl.came', { n: wlCame(link).length })
  const made = new Date(link.created)
  return Number.isNaN(made.getTime()) ? came : `${came} · ${formatTime(made, { day: 'numeric', month: 'short' })}`
}

function details(link: WebLink): TemplateResult {
  const text = webLinkText(link)
  const came = wlCame(link)
  return html`
    <div class="details">
      <p class="code">${text}</p>
      <div class="tools">
        <button class="btn" type="button" @click=${() => void shareWebLink(link)}>${t('wl.shareBtn')}</button>
        <button class="btn" type="button" @click=${() => void copyLink(text)}>${t('wl.copy')}</button>
        <button class="btn" type="button" @click=${() => void showCardQR(text, linkName(link))}>QR</button>
        <button class="btn quiet danger" type="button" @click=${() => void revoke(link)}>${t('wl.revoke')}</button>
      </div>
      ${came.length ? html`<div class="people">${came.map(visitor)}</div>` : html`<p class="hint">${t('wl.nobody')}</p>`}
    </div>`
}

function visitor([key, c]: [PeerKey, Contact]): TemplateResult {
  const open = (): void => {
    closeModal('mLinks')
    closeModal('mProfile')
    selectContact(key)
  }
  return html`
    <button class="row" type="button" @click=${open}>
      <span class="avatar small" style="--face:${colorOf(c)}" aria-hidden="true"><span>${initials(nameOf(c))}</span>${pictureOver(personPicture(key))}</span>
      <span class="words"><bdi>${nameOf(c)}</bdi></span>
      ${c.unknown ? html`<span class="chip">${t('wl.notAdded')}</span>` : nothing}
    </button>`
}

async function shareWebLink(link: WebLink): Promise<void> {
  const url = webLinkText(link)
  if ((hasTouch() || isNarrow()) && 'share' in navigator) {
    try {
      return await navigator.share({ title: 'Zelna', text: t('wl.shareText'), url })
    } catch (error) {
      if (error instanceof Error && error.name === 'AbortError') return
    }
  }
  toast((await copyText(url)) ? t('wl.copied') : url)
}

async function copyLink(text: string): Promise<void> {
  if (await copyText(text)) toast(t('wl.copied'))
}

async function revoke(link: WebLink): Promise<void> {
  if (!(await uiConfirm(t('wl.revokeConfirm', { name: linkName(link) }), { danger: true, ok: t('wl.revoke') }))) return
  const revoked = await wlRevoke(link)
  renderLinks()
  if (revoked) toast(t('wl.revoked'))
}

function create(): void {
  const field = el<HTMLInputElement>('wlName')!
  const made = mintWebLink(field.value)
  if (!made) return
  field.value = ''
  unfolded = made.label
  renderLinks()
  void shareWebLink(made)
}

/** The oldest link, or the first one ever. */
export function shareAny(): void {
  const link = webLinks()[0] ?? mintWebLink()
  wlSyncProfile()
  if (link) void shareWebLink(link)
}

export function wire(): void {
  el('wlForm')!.addEventListener('submit', (event) => {
    event.preventDefault()
    create()
  })
}

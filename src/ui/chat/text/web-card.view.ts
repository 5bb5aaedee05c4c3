/** Between a link and the site stands a card: where it leads, and what the site will learn. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { closeModal, copyText, el, openModal } from '../../../kit/index.view.ts'
import { netTransport } from '../../../net/index.ts'
import { webInfo } from './web-link.ts'

const URL_SHOWN = 300

/** The address of the card on the screen. */
let _wlkHref = ''

/** Where only the overlay network is allowed, the regular internet is never opened. */
const mayOpen = (): boolean => netTransport() !== 'ygg-only'

export function openWebCard(href: string): void {
  const link = webInfo(href)
  if (!link) return toast(t('link.bad'))
  _wlkHref = link.href
  el('wlkHost')!.textContent = link.host
  el('wlkUrl')!.textContent = link.href.length > URL_SHOWN ? `${link.href.slice(0, URL_SHOWN)}…` : link.href
  el('wlkOpen')!.hidden = !mayOpen()
  openModal('mWebLink')
}

/** A shell hands the address to the system's browser: its own view never shows a site. */
let openInShell: ((href: string) => Promise<boolean>) | undefined
export function plugShellBrowser(open: (href: string) => Promise<boolean>): void {
  openInShell = open
}

/** True once the system's browser has the address. */
async function openWebExternal(href: string): Promise<boolean> {
  const link = webInfo(href)
  if (!link || !mayOpen()) return false
  if (openInShell) return openInShell(link.href).catch(() => false)
  // A link rather than window.open, whose answer tells nothing once the site may not know its opener.
  const way = document.createElement('a')
  Object.assign(way, { href: link.href, target: '_blank', rel: 'noopener noreferrer' })
  way.click()
  return true
}

export function wireWebCard(): void {
  el('wlkOpen')?.addEventListener('click', async () => {
    closeModal('mWebLink')
    if (!(await openWebExternal(_wlkHref))) toast(t('weblink.fail'))
  })
  el('wlkCopy')?.addEventListener('click', async () => {
    const copied = await copyText(_wlkHref)
    closeModal('mWebLink')
    toast(t(copied ? 'toast.copied' : 'toast.copyFail'))
  })
}

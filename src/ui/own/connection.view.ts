/** Whether anything goes out and comes in: one line in the list's header, and the same in the network settings. */
import { t } from '../../base/text.ts'
import { el } from '../../kit/index.view.ts'
import type { StatusPort } from '../../net/index.ts'

/** A page that has just opened is connecting; only then is silence news. */
const FIRST_CONNECT_MS = 4000

let said = { online: false, text: '' }
let connecting: ReturnType<typeof setTimeout> | null | undefined

export function setStatus(online: boolean, text: string): void {
  said = { online, text }
  if (online || connecting === null) return paint()
  connecting ??= setTimeout(paint, FIRST_CONNECT_MS)
}

function paint(): void {
  clearTimeout(connecting ?? undefined)
  connecting = null
  const { online, text } = said
  for (const id of ['netLine', 'statusText']) {
    const line = el(id)
    if (line) line.textContent = text
  }
  for (const id of ['status', 'status2', 'brandBtn', 'railLogo']) {
    el(id)?.classList.toggle('on', online)
    el(id)?.classList.toggle('off', !online)
  }
  const brand = el('brandBtn')
  if (brand) brand.title = text
  const logo = el('railLogo')
  if (logo) logo.title = `${t('menu.about')} · ${text}`
  logo?.setAttribute('aria-label', t('menu.about'))
}

export const statusPort: StatusPort = {
  setStatus,
  netSummary(text) {
    const line = el('rsub-net')
    if (line) line.textContent = text
  },
  // Only the engines of the shells have an own page that explains a lost connection.
  znsStatusClickable() {},
}

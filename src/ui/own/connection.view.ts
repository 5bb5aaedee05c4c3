/** Whether anything goes out and comes in: one line in the list's header, the same in the network settings, and in a chat while nothing does. */
import { markDirty } from '../../base/screens.ts'
import { t } from '../../base/text.ts'
import { el } from '../../kit/index.view.ts'
import { netPane, type StatusPort } from '../../net/index.ts'
import { run } from '../../state/run.ts'

/** A page that has just opened is connecting; only then is silence news. */
const FIRST_CONNECT_MS = 4000

let online = false
let connection = ''
/** Why nothing goes out or comes in, as the open chat says it; empty while something does. */
let cutOff = ''
/** Counts for more than the connection, for as long as it lasts. */
let trouble = ''
/** Null once the first connection stood, or is overdue. */
let connecting: ReturnType<typeof setTimeout> | null | undefined

export function setStatus(up: boolean, text: string): void {
  online = up
  connection = text
  if (up || connecting === null) paint()
  else connecting ??= setTimeout(paint, FIRST_CONNECT_MS)
}

/** Without a text the trouble is over; with `ms` it is over by itself. */
export function sayTrouble(text = '', ms?: number): void {
  trouble = text
  paint()
  if (ms !== undefined) setTimeout(() => trouble === text && sayTrouble(), ms)
}

function paint(): void {
  clearTimeout(connecting ?? undefined)
  connecting = null
  const text = trouble || connection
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
  // On a full device nothing leaves either.
  const reason = !online ? connection : run.saveWedged ? trouble : ''
  if (reason === cutOff) return
  cutOff = reason
  run.cutOff = !!reason
  markDirty('contacts', 'chat')
}

export const cutOffReason = (): string => cutOff

export const statusPort: StatusPort = {
  setStatus,
  netSummary(text) {
    const line = el('rsub-net')
    if (line) line.textContent = text
  },
  // Only the engines of the shells have an own page that explains a lost connection.
  znsStatusClickable: (on) => netPane?.explain(on),
}

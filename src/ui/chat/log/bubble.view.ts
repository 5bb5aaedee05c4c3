/**
 * One message as a node of its own, built by hand: progress, rings and chips change it in place. What a person wrote is
 * only ever set as text.
 */
import { toast } from '../../../base/screens.ts'
import { LANG, t } from '../../../base/text.ts'
import { hhmm } from '../../../base/time.ts'
import { iconNode, make } from '../../../kit/index.view.ts'
import { onBotButtonTap, quotedAuthor } from '../../../messaging/index.ts'
import type { Contact, Message, PeerKey } from '../../../state/types.ts'
import { dissolving, nameOf } from '../../../store/index.ts'
import { amSecondary } from '../../../vault/index.ts'
import { previewText } from '../../list/preview.ts'
import { renderMsgText } from '../text/text.view.ts'
import { current } from './current.ts'
import { markFailedUi } from './failed.view.ts'
import { callPill, pendingMark, pskMark, readMark, systemLine, timerStamp } from './marks.view.ts'
import { retryBusy } from './retry.ts'

/** Everything a bubble shows. While none of it changes, the node on the screen stays. */
export function bubbleFacts(m: Message, c: Contact): unknown[] {
  return [
    LANG, m.text, m.ts, m.pending, m.failed, m.noRetry, m.psk, m.st, m.read, m.sctr !== undefined, m.edited, m.expiry, m.ttlMs,
    m.reply?.id, m.reply?.text, m.buttons && JSON.stringify(m.buttons), m.file?.name, c.sync, c.bot, c.name, retryBusy.has(m.id),
  ]
}

/** The node for the log: the bubble, or the row of its retry button and it. */
export function messageNode({ m, joined }: { m: Message; joined: boolean }, c: Contact, key: PeerKey): HTMLElement {
  const node = make('div', `msg ${sideOf(m)}${joined ? ' joined' : ''}`)
  node.append(...contentOf(m, c, key))
  if (dissolving.has(m.id)) node.classList.add('dissolve')
  if (m.who === 'sys' || m.who === 'call') return node
  node.dataset.mid = m.id
  node.tabIndex = -1
  node.setAttribute('role', 'article')
  node.setAttribute('aria-label', spokenLine(m, c))
  return markFailedUi(node, m)
}

const sideOf = (m: Message): string => (m.who === 'me' || m.who === 'sys' || m.who === 'call' ? m.who : 'them')

/** Who says what, when: the side alone tells it only to the eye. */
function spokenLine(m: Message, c: Contact): string {
  const who = m.who === 'me' ? t('reply.you') : nameOf(c)
  return [c.saved ? '' : who, previewText(m), hhmm(m.ts)].filter(Boolean).join(', ')
}

function contentOf(m: Message, c: Contact, key: PeerKey): Node[] {
  if (m.who === 'sys') return systemLine(m.text ?? '')
  if (m.who === 'call') return [callPill(m)]
  if (m.panic) return panicContent(m)
  const bot = !!m.buttons?.length
  return [
    ...(m.reply ? [quote(quotedAuthor(m.reply.name, [key]), m.reply.text)] : []),
    body(m.file ? [document.createTextNode(previewText(m))] : renderMsgText(m, c), timeLine(m, bot ? undefined : c)),
    ...(bot ? [keyboard(m, key)] : []),
  ]
}

/** The text decides its direction, and the time stands at the end of it. */
function body(text: Node[], time: HTMLElement): HTMLElement {
  const node = make('div', 'body')
  node.dir = 'auto'
  const words = make('span', 'text')
  words.append(...text)
  node.append(words, time)
  return node
}

/** Without a contact, no word on the way the message took: a bot's own line has none. */
function timeLine(m: Message, c: Contact | undefined): HTMLElement {
  const line = make('span', 't')
  const timer = timerStamp(m)
  line.append(
    ...(m.edited ? [make('span', '', t('msg.edited'))] : []),
    ...(m.psk ? [pskMark()] : []),
    ...(c && m.pending && !m.failed ? [pendingMark()] : []),
    ...(timer ? [timer] : []),
    ...readMark(m, c),
    hhmm(m.ts),
  )
  return line
}

const QUOTE_SHOWN = 120

/** One handler of the log leads to the quoted message. */
function quote(name: string, text: string): HTMLElement {
  const node = make('button', 'qref')
  node.type = 'button'
  const who = make('b', '', name)
  const words = make('span', '', text.slice(0, QUOTE_SHOWN))
  who.dir = words.dir = 'auto'
  node.append(who, words)
  return node
}

function keyboard(m: Message, key: PeerKey): HTMLElement {
  const keys = make('div', 'botkb')
  for (const row of m.buttons!) {
    const line = make('div', 'botkb-row')
    line.append(...row.map((entry) => {
      const button = make('button', 'botbtn', entry.text)
      button.type = 'button'
      button.dir = 'auto'
      button.addEventListener('click', () => (amSecondary() ? toast(t('tab.readonly')) : void onBotButtonTap(key, current(m), entry)))
      return button
    }))
    keys.append(line)
  }
  return keys
}

function panicContent(m: Message): Node[] {
  const node = make('div', 'panicbubble')
  const head = make('div', 'panichead')
  head.append(iconNode('warning'), make('span', '', t('panic.danger')))
  node.append(head, make('div', 'panicbody', t('panic.compromise')))
  const words = m.panicMsg?.trim()
  if (words) node.append(make('div', 'panicmsg', t('panic.userMsg', { msg: words })))
  node.append(make('span', 't', hhmm(m.ts)))
  return [node]
}

/** The small marks of a message, as nodes: all drawn by the client itself, none from outside data. */
import { t } from '../../../base/text.ts'
import { hhmm } from '../../../base/time.ts'
import { iconNode, make, sign, type IconName } from '../../../kit/index.view.ts'
import type { Contact, Message } from '../../../state/types.ts'
import { fmtDur } from '../../../store/index.ts'
import { callLabelKey, readState, readSystemLine, ringOffset, type SystemSign } from './states.ts'

/** Travelled under the chat's shared secret. */
export const pskMark = (): HTMLElement => sign('lock', t('msg.psk'), 'psk')
export const pendingMark = (): HTMLElement => sign('clock', t('msg.pending'))

/** How far an own message got: at a relay, at the peer, before the peer's eyes. */
export function readMark(m: Message, c: Contact | undefined): HTMLElement[] {
  const { ticks, eye } = readState(m, c)
  return [
    ...(ticks === 2 ? [sign('delivered', t('msg.delivered'))] : []),
    ...(ticks === 1 ? [sign('check', t('msg.sentRelay'))] : []),
    ...(eye ? [sign('eye', t(eye === 'seen' ? 'msg.read' : 'msg.unread'), `meye ${eye}`)] : []),
  ]
}

const SVG = 'http://www.w3.org/2000/svg'

/** A ring that empties until the message disappears; a clock where its full time isn't known. */
export function timerStamp(m: Message): Element | null {
  if (!m.expiry) return null
  if (!m.ttlMs) return sign('timer', t('msg.timed'))
  const ring = document.createElementNS(SVG, 'svg')
  ring.setAttribute('class', 'mring')
  ring.setAttribute('viewBox', '0 0 24 24')
  ring.setAttribute('role', 'img')
  ring.setAttribute('aria-label', t('msg.timed'))
  ring.dataset.exp = String(m.expiry)
  ring.dataset.tot = String(m.ttlMs)
  for (const part of ['mrbg', 'mrfg']) {
    const circle = document.createElementNS(SVG, 'circle')
    const shape = { class: part, cx: 12, cy: 12, r: 9, pathLength: 100 }
    for (const [name, value] of Object.entries(shape)) circle.setAttribute(name, String(value))
    ring.append(circle)
  }
  ring.lastElementChild!.setAttribute('stroke-dashoffset', ringOffset(m.expiry, m.ttlMs))
  return ring
}

const SIGN_ICONS: Readonly<Record<SystemSign, IconName>> = { locked: 'lock', key: 'lock', open: 'unlock', timer: 'clock' }

export function systemLine(text: string): Node[] {
  const { sign: kind, pieces } = readSystemLine(text, t('word.encryption'))
  const nodes: Node[] = pieces.map((piece) => (piece.link ? encryptionLink(piece.text) : make('span', '', piece.text)))
  if (!kind) return nodes
  const drawn = iconNode(SIGN_ICONS[kind])
  drawn.classList.add(kind)
  return [drawn, ...nodes]
}

/** One handler of the log opens the panel. */
function encryptionLink(text: string): HTMLElement {
  const link = make('button', 'wordlink', text)
  link.type = 'button'
  link.dataset.act = 'enc'
  return link
}

export function callPill(m: Message): HTMLElement {
  const length = m.outcome === 'answered' && (m.dur ?? 0) > 0 ? ` · ${fmtDur(m.dur!)}` : ''
  const pill = make('div', m.outcome === 'missed' ? 'body missed' : 'body')
  pill.append(
    iconNode('phone'), make('span', '', m.dir === 'in' ? '↙' : '↗'), make('span', '', t(callLabelKey(m)) + length),
    make('span', 't', hhmm(m.ts)),
  )
  return pill
}

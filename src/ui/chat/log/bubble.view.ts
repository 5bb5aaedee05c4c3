/**
 * One message as a node of its own, built by hand: progress, rings and chips later change it in place. What a person
 * wrote is only ever set as text.
 */
import { LANG } from '../../../base/text.ts'
import { hhmm } from '../../../base/time.ts'
import { make } from '../../../kit/index.view.ts'
import type { Contact, Message } from '../../../state/types.ts'

/** Everything a bubble shows. While none of it changes, the bubble on the screen stays. */
export function bubbleFacts(m: Message, c: Contact): unknown[] {
  return [LANG, m.text, m.ts, m.pending, m.failed, m.noRetry, m.psk, m.st, m.read, m.sctr !== undefined, m.edited, m.expiry, m.ttlMs, m.reply, c.sync, c.bot]
}

export function bubble(m: Message, _c: Contact): HTMLElement {
  const side = m.who === 'me' || m.who === 'sys' || m.who === 'call' ? m.who : 'them'
  const node = make('div', `msg ${side}`)
  const body = make('div', 'body')
  body.dir = 'auto'
  body.append(make('span', 'text', m.text ?? ''))
  if (side === 'me' || side === 'them') {
    node.dataset.mid = m.id
    body.append(timeLine(m))
  }
  node.append(body)
  return node
}

function timeLine(m: Message): HTMLElement {
  const line = make('span', 't')
  if (m.pending && !m.failed) line.append('⏳ ')
  else if (m.who === 'me' && m.st) line.append(m.st === 2 ? '✓✓ ' : '✓ ')
  line.append(hhmm(m.ts))
  return line
}

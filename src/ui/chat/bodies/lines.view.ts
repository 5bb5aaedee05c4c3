/** What nobody typed: a line of the client's own, a call, an emergency call. */
import { lineOf, t } from '../../../base/text.ts'
import { hhmm } from '../../../base/time.ts'
import type { Body } from '../../../chats/index.ts'
import { iconNode, make } from '../../../kit/index.view.ts'
import { noteText } from '../../../state/notes.ts'
import { callPill, systemLine } from '../log/marks.view.ts'
import { callLabelKey, cutSign } from '../log/states.ts'
import { textPreview } from './preview.ts'

/** What the chat draws as an icon is no word. A person's own emoji is one. */
export const noteBody: Body = { preview: (m) => cutSign(textPreview(noteText(m))).rest, draw: (m) => systemLine(noteText(m)) }

export const callBody: Body = {
  preview: (m) => `📞 ${t(callLabelKey(m))}`,
  facts: (m) => [m.outcome, m.dur],
  draw: (m) => [callPill(m)],
}

export const alertBody: Body = {
  preview: (m) => lineOf(`⚠ ${t('panic.danger')} · `, t('panic.compromise')),
  searched: () => t('panic.compromise'),
  draw(m, { node: bubble }) {
    bubble.classList.add('alarm')
    const node = make('div', 'panicbubble')
    const head = make('div', 'panichead')
    head.append(iconNode('warning'), make('span', '', t('panic.danger')))
    node.append(head, make('div', 'panicbody', t('panic.compromise')))
    const words = m.panicMsg?.trim()
    if (words) node.append(make('div', 'panicmsg', t('panic.userMsg', { msg: words })))
    node.append(make('span', 't', hhmm(m.ts)))
    return [node]
  },
}

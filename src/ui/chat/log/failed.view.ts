/** An own message that did not get out: said in its time line, with the way to send it again beside it. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import type { Conversation } from '../../../chats/index.ts'
import { iconButton, make } from '../../../kit/index.view.ts'
import type { Message } from '../../../state/types.ts'
import { missedBy } from '../../../store/index.ts'
import { current } from './current.ts'
import { hasFailed, retryAvail, retryBusy, retryFailed } from './retry.ts'

/** Nothing for a message that got out, or still may. */
export function failure(m: Message, chat: Conversation): string {
  if (!hasFailed(m)) return ''
  const missed = missedBy(m)
  return missed ? t('grp.missed', { n: missed }) : t(isUnanswered(m, chat) ? 'msg.unanswered' : 'file.failed')
}

/** It left, and to whoever never answered nobody's client says that it came: they may have read it. */
const isUnanswered = (m: Message, { contact }: Conversation): boolean => !!m.sat && !!contact && !contact.lastIn

/** The bubble itself, or for a failed one the row that holds the retry button and it. */
export function markFailedUi(bubble: HTMLElement, m: Message, chat: Conversation): HTMLElement {
  if (!hasFailed(m)) return bubble
  const isLost = !missedBy(m) && !isUnanswered(m, chat)
  bubble.classList.toggle('failed', isLost)
  bubble.querySelector('.t')?.prepend(make('span', isLost ? 'tfail' : '', failure(m, chat)))
  const row = make('div', 'mfailrow')
  // Outside the bubble, so that a long press on it opens no message menu.
  row.append(retryButton(m, chat), bubble)
  return row
}

function retryButton(m: Message, chat: Conversation): HTMLElement {
  const busy = retryBusy.has(m.id)
  const can = busy || retryAvail(m, chat)
  const label = t(can ? 'file.retry' : m.file ? 'file.retryGone' : 'msg.retryGone')
  const button = iconButton('refresh', label, (event) => {
    event.stopPropagation()
    // An impossible retry says why instead of doing nothing.
    if (!can) return toast(label)
    button.disabled = true
    button.classList.add('spin')
    void retryFailed(current(m))
  })
  button.classList.add('mretry')
  button.classList.toggle('spin', busy)
  button.classList.toggle('off', !can)
  button.disabled = busy
  return button
}

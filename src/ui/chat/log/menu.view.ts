/** What can be done with one message. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { bodyOf, previewText, shownConversation, type MenuPlace } from '../../../chats/index.ts'
import { bubbleOf } from '../../../chats/index.view.ts'
import { copyText, showListMenu, type MenuItem } from '../../../kit/index.view.ts'
import { startReply } from '../../../messaging/index.ts'
import type { Message } from '../../../state/types.ts'
import { focusComposer } from '../composer/focus.view.ts'
import { forwardToSaved } from '../forward/forward.ts'
import { openMsgForwardPicker } from '../forward/late.view.ts'
import { messageIn } from './rows.ts'

/** A message of the open chat, by the id that its bubble carries. */
export const messageOf = (bubble: Element | null): Message | null => {
  const id = bubble?.closest<HTMLElement>('.msg[data-mid]')?.dataset.mid
  const chat = shownConversation()
  return (id && chat && messageIn(chat, id)) || null
}

export function showMsgMenu(m: Message, { x, y, owner }: MenuPlace): void {
  const chat = shownConversation()
  if (!chat || m.who === 'sys' || m.who === 'call') return
  const { copy, save, forward, peopleOnly } = bodyOf(m).deeds?.(m, chat) ?? {}
  const items: MenuItem[] = []
  if (chat.canReply) items.push([t('ctx.reply'), () => armReply(m), { icon: 'reply' }])
  if (forward && !peopleOnly && !chat.contact?.saved) items.push([t('menu.fwdToSaved'), () => void forwardToSaved(m, forward), { icon: 'bookmark' }])
  if (copy) items.push([t('menu.copy'), () => void copyMsg(copy), { icon: 'copy' }])
  if (forward && !chat.contact?.saved) items.push([t('menu.forward'), () => openMsgForwardPicker(m, forward), { icon: 'forward' }])
  if (save) items.push([t('common.save'), () => void save(), { icon: 'download' }])
  if (chat.remove) items.push([t('common.delete'), () => chat.remove!(m), { icon: 'bin', danger: true }])
  // Its author may have taken it back under the open menu.
  const isThere = (): boolean => !!messageIn(shownConversation() ?? chat, m.id)
  const guarded = items.map(([label, deed, options]): MenuItem => [label, () => (isThere() ? deed() : toast(t('ctx.replyGone'))), options])
  if (items.length) showListMenu(x, y, guarded, { focus: !!owner, ...(owner && { owner, ownerNow: () => bubbleOf(m.id) }) })
}

/** False when there is nothing to quote. */
function armReply(m: Message): boolean {
  const text = m.text || (m.file || m.fwd ? previewText(m) : '')
  if (!text) return false
  startReply({ ...m, text })
  focusComposer()
  return true
}

/** A swipe on a bubble answers it, under the same conditions as the menu. */
export function swipeReply(bubble: Element): boolean {
  const m = messageOf(bubble)
  return !!m && !!shownConversation()?.canReply && armReply(m)
}

async function copyMsg(text: string): Promise<void> {
  toast(t((await copyText(text)) ? 'toast.copied' : 'toast.copyFail'))
}

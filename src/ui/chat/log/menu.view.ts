/** What can be done with one message. */
import { toast } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { copyText, showListMenu, type MenuItem } from '../../../kit/index.view.ts'
import { findMsgAny, startReply } from '../../../messaging/index.ts'
import type { Message } from '../../../state/types.ts'
import { previewText } from '../../list/preview.ts'
import { focusComposer } from '../composer/focus.view.ts'
import { delSavedItem } from '../deleting/delete.ts'
import { openDelMsgModal } from '../deleting/sheets.view.ts'
import { openChat } from '../open-chat.ts'

/** A message of the open chat, by the id that its bubble carries. */
export const messageOf = (bubble: Element | null): Message | null => {
  const id = bubble?.closest<HTMLElement>('.msg[data-mid]')?.dataset.mid
  const [key] = openChat()
  return id && key ? findMsgAny(key, id) : null
}

/** Where the menu opens; `focus`: from the keyboard. */
export interface Place {
  x: number
  y: number
  focus?: boolean
  owner?: HTMLElement
}

export function showMsgMenu(m: Message, place: Place): void {
  const [key, c] = openChat()
  if (!c || m.who === 'sys' || m.who === 'call') return
  const items: MenuItem[] = []
  if (!c.blocked) items.push([t('ctx.reply'), () => armReply(m), { icon: 'reply' }])
  if (m.text && !c.saved) items.push([t('menu.copy'), () => void copyMsg(m), { icon: 'copy' }])
  const remove = (): void => (c.saved ? void delSavedItem(m.id) : openDelMsgModal(key, m.id))
  items.push([t('common.delete'), remove, { icon: 'bin', danger: true }])
  showListMenu(place.x, place.y, items, place)
}

/** False when there is nothing to quote. */
function armReply(m: Message): boolean {
  const text = m.text || (m.file ? previewText(m) : '')
  if (!text) return false
  startReply({ ...m, text })
  focusComposer()
  return true
}

/** A swipe on a bubble answers it, under the same conditions as the menu. */
export function swipeReply(bubble: Element): boolean {
  const m = messageOf(bubble)
  const [, c] = openChat()
  return !!m && !!c && !c.blocked && armReply(m)
}

export async function copyMsg(m: Message): Promise<void> {
  if (m.text) toast(t((await copyText(m.text)) ? 'toast.copied' : 'toast.copyFail'))
}

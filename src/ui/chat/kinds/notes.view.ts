/** The chat with oneself. Nothing in it leaves the device. */
import { uiConfirm } from '../../../base/screens.ts'
import { t } from '../../../base/text.ts'
import { previewText, type Conversation, type ConversationOwner, type Face, type PreparedFile, type Typed } from '../../../chats/index.ts'
import { selectContact } from '../../../contacts/index.ts'
import { sendFile } from '../../../files/index.ts'
import { iconNode, make } from '../../../kit/index.view.ts'
import { SAVED_KEY, state } from '../../../state/state.ts'
import type { Contact, Message } from '../../../state/types.ts'
import { colorOf } from '../../../store/index.ts'
import { savedRow } from '../../list/saved.view.ts'
import { keepNote } from '../composer/say.ts'
import { delSavedItem } from '../deleting/delete.ts'

class Notes implements Conversation {
  readonly key = SAVED_KEY
  constructor(readonly contact: Contact) {}

  get title(): string { return t('menu.saved') }
  get face(): Face { return { color: colorOf(this.contact), icon: 'bookmark' } }
  get messages(): readonly Message[] { return this.contact.messages }

  /** Its row stands above the others. */
  readonly place = 'apart'
  readonly tab = 'chats'
  readonly pinned = 0
  readonly unread = 0
  markRead(): boolean { return false }
  get draft(): string { return this.contact.draft ?? '' }
  set draft(text: string) { this.contact.draft = text }
  left(): void { this.contact._older = null }
  get lastAt(): number { return this.messages.at(-1)?.ts ?? 0 }
  get preview(): string {
    const last = this.messages.at(-1)
    return last ? previewText(last) : t('presence.onlyYou')
  }
  row(): unknown { return savedRow(false) }
  isCalled(wanted: string): boolean { return this.title.toLowerCase().includes(wanted) }

  get status(): Conversation['status'] { return { line: t('presence.onlyYou') } }
  readonly tools = []
  paintTools(): void {}
  readonly members = []
  speaker(): string { return '' }
  none(): Node[] { return [iconNode('bookmark'), make('h2', '', t('chat.noneTitle')), make('p', '', t('chat.noneSaved'))] }

  send(typed: Typed): void { keepNote(this.contact, typed) }
  sendFile(file: PreparedFile): Promise<boolean> { return sendFile(SAVED_KEY, file) }
  sendPicked(file: File): Promise<boolean> { return sendFile(SAVED_KEY, file) }
  readonly isOwn = true
  readonly takesRecordings = true
  /** What is kept has a way of its own. */
  takes(): boolean { return false }
  readonly canReply = true
  /** There is no other copy. */
  remove(m: Message): void {
    void uiConfirm(t('saved.delConfirm'), { danger: true, ok: t('common.delete') }).then((yes) => (yes ? delSavedItem(m.id) : undefined))
  }
}

const find = (): Conversation | undefined => {
  const c = state.contacts[SAVED_KEY]
  return c && new Notes(c)
}
export const notes: ConversationOwner = {
  all: () => [find() ?? []].flat(),
  find,
  /** Made on first use. */
  open: selectContact,
}

/** The one way into a conversation, from a row, a search hit, a notice or a link, and the one way out of it. */
import { markDirty } from '../base/screens.ts'
import { cancelReply, kickBotProbe, maybeSendRead } from '../messaging/index.ts'
import { conversationKind, idIn } from '../state/keys.ts'
import { SAVED_KEY, state } from '../state/state.ts'
import type { ConversationKey, PeerKey } from '../state/types.ts'
import { save, saveSoft } from '../vault/index.ts'
import { chatScreen } from './ports.ts'
import { ensureSaved } from './saved.ts'

/** `seen` marks it as read, after the one before was left. Every kind's own way in leads here. */
export function bringIn(key: ConversationKey, seen: () => void): void {
  chatScreen().leave()
  leaveOpen()
  cancelReply()
  state.selected = key
  seen()
  chatScreen().show(holderOf(key)?.draft ?? '')
  saveOnceShown('open')
  markDirty('contacts')
}

export function selectContact(key: PeerKey): void {
  if (key === SAVED_KEY) ensureSaved()
  const c = state.contacts[key]
  bringIn(key, () => {
    if (c) Object.assign(c, { unread: 0, unreadMark: false, _older: null, _archCursor: c.archSeq ?? 0 })
    if (c?.bot) void kickBotProbe(key)
  })
  if (c && !c.saved) void maybeSendRead(key)
}

/** Back to the list. What was typed waits as the chat's draft. */
export function closeChat(): void {
  chatScreen().leave()
  leaveOpen()
  cancelReply()
  state.selected = null
  chatScreen().clear()
  saveOnceShown('close')
  markDirty('contacts')
}

/** Whose record keeps what was typed and not sent. */
function holderOf(key: ConversationKey): { draft?: string } | undefined {
  const kind = conversationKind(key)
  return kind === 'group' ? state.groups[idIn(key)] : kind === 'channel' ? state.channels[idIn(key)] : state.contacts[key]
}

/** The composer's text as the open chat's draft; true when it changed. Whatever ends the page or the view calls it first. */
export function keepDraft(): boolean {
  const c = state.selected === null ? undefined : holderOf(state.selected)
  if (!c) return false
  const typed = chatScreen().typed()
  const changed = typed !== (c.draft ?? '')
  c.draft = typed
  return changed
}

/** Before `selected` changes, or the draft lands in the wrong chat. Paged-in history goes with the pane. */
function leaveOpen(): void {
  keepDraft()
  const c = state.selected === null ? undefined : state.contacts[state.selected]
  if (c) c._older = null
}

const SHOWN_MS = 100
/** Sealing a large record takes a moment: first the person sees what they pressed for. */
function saveOnceShown(tag: string): void {
  saveSoft(tag)
  setTimeout(() => save(tag), SHOWN_MS)
}

/**
 * A message or a card on its way into another chat. Choosing the chat only arms it: it leaves with the send button there, and
 * not at all once another chat is opened.
 */
import { markDirty, toast, uiAlert } from '../../../base/screens.ts'
import { signal } from '../../../base/signal.ts'
import { t } from '../../../base/text.ts'
import { conversation, conversations, openConversation, shownConversation, type Conversation, type Deeds } from '../../../chats/index.ts'
import { ensureSaved } from '../../../contacts/index.ts'
import { presenceInfo } from '../../../messaging/index.ts'
import { SAVED_KEY } from '../../../state/state.ts'
import type { ConversationKey, Message } from '../../../state/types.ts'
import { canon, messageGone } from '../../../store/index.ts'
import { mayChange } from '../../../vault/index.ts'

/** How this message gets there: its owner knows. */
export type Pass = NonNullable<Deeds['forward']>
export type Passed =
  | { msg: Message; pass: Pass }
  /** An address of a person, a bot or a channel. */
  | { card: string; label: string }

interface Armed {
  what: Passed
  to: ConversationKey
  title: string
  preview: string
}
let armed: Armed | null = null
/** The bar above the composer follows it. */
export const forwardChanged = signal()
export const armedForward = (): Armed | null => armed

/** Who can take it now. People who are here stand first, then whoever was written with last. */
export function fwdTargets(what: Passed): Conversation[] {
  const ready = conversations().filter((chat) => chat.takes('card' in what ? 'address' : 'message'))
  const here = (chat: Conversation): boolean => !!chat.contact && presenceInfo(chat.contact, chat.key).cls === 'online'
  const people = ready.filter(({ contact }) => contact)
    .map((chat) => ({ chat, here: here(chat) }))
    .sort((a, b) => Number(b.here) - Number(a.here) || b.chat.lastAt - a.chat.lastAt)
    .map(({ chat }) => chat)
  return [...people, ...ready.filter(({ contact }) => !contact)]
}

export function armFwdConfirm(what: Passed, to: ConversationKey): void {
  const name = conversation(to)?.title
  if (!name) return
  openConversation(to)
  const isCard = 'card' in what
  arm({
    what, to,
    title: t(isCard ? 'fwd.confirm_share' : 'fwd.confirm_msg', { name }),
    preview: isCard ? what.label || what.card : what.msg.text || what.msg.file?.name || '',
  })
}

function arm(next: Armed | null): void {
  armed = next
  forwardChanged.emit()
}

export function clearFwdConfirm(): void {
  if (armed) arm(null)
}

/** The send button was pressed, and nobody has taken or refused them yet. */
const leaving = new Set<Armed>()

/** What is deleted goes nowhere any more. */
export function dropForwardOf({ id }: Message): void {
  const isOf = ({ what }: Armed): boolean => 'msg' in what && what.msg.id === id
  if (armed && isOf(armed)) clearFwdConfirm()
  for (const one of leaving) if (isOf(one)) leaving.delete(one)
}
messageGone.on(dropForwardOf)

/** The send button was pressed. True: it is on its way. What was refused stays armed, for the next press. */
export async function confirmForward(): Promise<boolean> {
  const pressed = armed
  if (!pressed) return false
  const { what, to } = pressed
  clearFwdConfirm()
  leaving.add(pressed)
  const chat = conversation(to)
  const isCard = 'card' in what
  try {
    const sent = !!chat && (isCard ? await passText(chat, canon(what.card) || what.card) : await what.pass(chat))
    if (sent) toast(t(isCard ? 'share.sent' : 'toast.forwarded'))
    // Whoever refused has said why.
    else if (!armed && leaving.has(pressed) && shownConversation()?.key === to) arm(pressed)
    return sent
  } catch (error) {
    console.warn('Zelna: forward:', error)
    toast(t(isCard ? 'share.fail' : 'toast.fwdFail'))
    return false
  } finally {
    leaving.delete(pressed)
  }
}

/** True once it is on its way. */
export async function passText(to: Conversation, text: string): Promise<boolean> {
  let taken = false
  await to.send?.({ text, taken: () => void (taken = true) })
  return taken
}

/** A copy of its own, at once: deleting the message leaves it. */
export async function forwardToSaved(m: Message, pass: Pass): Promise<void> {
  if (!mayChange()) return
  ensureSaved()
  const saved = conversation(SAVED_KEY)
  const kept = !!saved && (await pass(saved).catch(() => false))
  if (kept) toast(t('toast.fwdSaved'))
  else await uiAlert(t(m.file ? 'file.unavail' : 'toast.fwdFail'))
  markDirty('chat', 'contacts')
}

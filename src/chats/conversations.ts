/**
 * A person, a group, a channel, or the notes to oneself: whatever has a row in the list and can fill the pane. The list,
 * the pane, the search and the composer ask here for what they show, and know none of the four by name. `src/app` fills
 * the table.
 */
import type { IconName } from '../kit/index.ts'
import { conversationKind, type ConversationKind } from '../state/keys.ts'
import { state } from '../state/state.ts'
import type { Contact, ConversationKey, Message, PeerKey } from '../state/types.ts'
import type { PreparedFile } from './prepared.ts'

/** A circle with the letters of the title, or a sign of the client's own. */
export interface Face {
  color: string
  icon?: IconName
  /** Address of a picture that lies over both. */
  picture?: string | undefined
  /** A person who is here has a dot in its corner. */
  presence?: string
}

/** The line below the title. */
export interface Status {
  line: string
  /** Something is wrong: it takes the colour of danger. */
  alarm?: boolean
}

export interface RowLook {
  /** Of somebody who is ignored. */
  dim?: boolean
  /** In a long list one row alone is a stop of the Tab key, and arrows lead on. */
  stop?: boolean
}

/** What was typed, at the press. */
export interface Typed {
  text: string
  /** It goes out: the field is emptied, and the log follows. Whatever may not go stays in the field. */
  taken(): void
  /** Comes from elsewhere than the composer, with its own time to be looked at: a reply or timer armed there waits for the next text. */
  beside?: { seconds: number }
}

/** Asked anew for every use: it lives no longer than the record behind it. What is absent is not offered. */
export interface Conversation {
  readonly key: ConversationKey
  readonly title: string
  readonly face: Face
  /** What is kept in memory, the newest last. */
  readonly messages: readonly Message[]
  /** The record of a person or of the own notes: only these have an archive, and tell how far a message got. */
  readonly contact?: Contact

  // In the list
  /** `apart`: it has no row among the others. */
  readonly place: 'listed' | 'ignored' | 'apart'
  /** The list in which it stands with its like. */
  readonly tab: 'chats' | 'groups' | 'channels'
  /** When it was pinned; 0 is not pinned. */
  readonly pinned: number
  /** When something was last said or seen: it orders the list. */
  readonly lastAt: number
  readonly unread: number
  /** The person looked at it. True: something in it was unread. */
  markRead(): boolean
  /** What was typed here and not sent. */
  draft: string
  /** Another one opens, or none: what was loaded for this one alone can go. */
  left?(): void
  /** Code of the timer after which its texts disappear. */
  readonly timer?: number
  /** One line: what was said last. */
  readonly preview: string
  /** A template. The element in it that opens the conversation carries the key as `data-k`. */
  row(look?: RowLook): unknown
  /** What a right click or a resting finger on the row offers. */
  rowMenu?(place: MenuPlace): void
  /** Its title or address contains these lower-case letters. */
  isCalled(wanted: string): boolean

  // In the pane
  readonly status: Status
  /** Ids of what it shows in the head and right below. The pane hides the others of these. */
  readonly tools: readonly string[]
  /** Fills them. */
  paintTools(): void
  /** A press on the title. */
  about?(): void
  /** Who writes here beside oneself: quotes name them. */
  readonly members: readonly PeerKey[]
  /** Who said it, for a screen reader. */
  speaker(m: Message): string
  /** Several write here: the first bubble of each says whose it is. */
  readonly named?: boolean
  /** It waits for an answer before anything can be said in it: these words announce it. */
  readonly asks?: string | undefined
  /** Stands in the log while nothing was said. */
  none(): Node[]

  // What can be done
  send?(typed: Typed): Promise<void> | void
  /** False: it was refused, and the person told why. */
  sendFile?(file: PreparedFile): Promise<boolean>
  /** The same as it was picked: it has its message at once, and is cleaned behind it. */
  sendPicked?(file: File): Promise<boolean>
  /** Nothing in it leaves this device. */
  readonly isOwn?: boolean
  /** Takes what is said into the microphone or the camera. */
  readonly takesRecordings?: boolean
  /** Takes what is passed on to it: a message, or an address. */
  takes(what: 'message' | 'address'): boolean
  /** In bytes; absent where anything goes. */
  readonly fileMax?: number
  /**
   * Where words and files are one message: they wait for each other in the composer. Elsewhere a file leaves by itself, and
   * one that may have slipped from the hand is asked about. False as above.
   */
  sendTogether?(text: string, files: readonly PreparedFile[]): Promise<boolean>
  /** Before the first words or files to somebody: what has to be asked. Nothing leaves when it gives false. */
  maySend?(): boolean | Promise<boolean>
  readonly canReply: boolean
  /** Sends one again that failed, or that did not reach everybody. Absent: as to one person. */
  again?(m: Message): Promise<void> | void
  /** Deletes one message, or asks first how. */
  remove?(m: Message): void
}

/** Where a menu opens. */
export interface MenuPlace {
  x: number
  y: number
  /** From the keyboard: the element that has the focus back afterwards. */
  owner?: HTMLElement
}

export interface ConversationOwner {
  /** All of this kind, in their own order. */
  all(): Conversation[]
  find(key: ConversationKey): Conversation | undefined
  /** Brings it into the pane. */
  open(key: ConversationKey): void
}
export type ConversationOwners = Record<ConversationKind, ConversationOwner>

/** Stands for a kind that there is none of. */
export const noConversations: ConversationOwner = { all: () => [], find: () => undefined, open() {} }
let owners: ConversationOwners = { notes: noConversations, person: noConversations, group: noConversations, channel: noConversations }
export function plugConversations(real: ConversationOwners): void {
  owners = real
}

export const conversation = (key: ConversationKey): Conversation | undefined => owners[conversationKind(key)].find(key)
export const conversations = (): Conversation[] => Object.values(owners).flatMap((owner) => owner.all())
export const openConversation = (key: ConversationKey): void => owners[conversationKind(key)].open(key)

/** The one in the pane. */
export const shownConversation = (): Conversation | undefined => (state.selected === null ? undefined : conversation(state.selected))

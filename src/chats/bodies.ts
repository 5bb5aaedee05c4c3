/**
 * What a message is made of has a kind, and each kind one owner: it draws it, says it in one line, and knows what can be
 * done with it. The log, the list and the menus know places, not kinds. `src/app` fills the table.
 */
import type { FileRef, Message } from '../state/types.ts'
import { INLINE_IMG } from '../store/index.ts'
import type { Conversation } from './conversations.ts'

export type BodyKind =
  | 'text' | 'picture' | 'file' | 'voice' | 'video' | 'round' | 'post' | 'call'
  /** A channel's post that somebody passed on. */
  | 'forwarded'
  /** The client's own line. */
  | 'note'
  /** Somebody's emergency call. */
  | 'alert'

/** The bubble around a body. The quote above it and the way to send it again are the log's own. */
export interface Bubble {
  chat: Conversation
  /** Takes a class, or a handler. Later changes in place find it again by `bubbleOf`. */
  node: HTMLElement
  /** The time with its marks: the owner decides where it stands. `untracked`: no word on how far the message got. */
  time(look?: { untracked?: boolean }): HTMLElement
  /** A text as every message shows it, with what can be pressed in it. */
  words(text: string): Node[]
}

/** What can be done with one message. What is absent is not offered. */
export interface Deeds {
  /** What the clipboard gets. */
  copy?: string
  /** Sends it there, also to oneself, as a new message of one's own. False: it was refused, and the person told why. */
  forward?(to: Conversation): Promise<boolean>
  /** It goes to people, and not among the own notes. */
  peopleOnly?: true
  /** To the device, as a file. */
  save?(): Promise<unknown>
  /** Sends a failed one again, into the bubble that it has. */
  retry?(): Promise<void>
}

export interface Body {
  /** One line: for the list, a notice, a question about it. */
  preview(m: Message): string
  /** What a search looks through; nothing is never found. */
  searched?(m: Message): string | undefined
  draw(m: Message, bubble: Bubble): Node[]
  /**
   * All that the drawing depends on beside the message's text, time and marks: while it stays the same, so does the node.
   * Progress is not among it: that changes the node in place.
   */
  facts?(m: Message): readonly unknown[]
  deeds?(m: Message, chat: Conversation): Deeds
  /** The message was deleted: what is stored apart from its record goes, too. */
  forget?(m: Message): void
}
export type Bodies = Record<BodyKind, Body>

const plain: Body = { preview: (m) => m.text ?? '', draw: (m) => [document.createTextNode(m.text ?? '')] }
let bodies: Partial<Bodies> = {}
export function plugBodies(real: Bodies): void {
  bodies = real
}
export const bodyOf = (m: Message): Body => bodies[bodyKind(m)] ?? plain

export const previewText = (m: Message): string => bodyOf(m).preview(m)

export function bodyKind(m: Message): BodyKind {
  if (m.who === 'sys') return 'note'
  if (m.who === 'call') return 'call'
  if (m.panic) return 'alert'
  if (m.post) return 'post'
  if (m.fwd) return 'forwarded'
  return m.file ? fileKind(m.file) : 'text'
}

const VIDEOS: ReadonlySet<string> = new Set([
  'video/mp4', 'video/quicktime', 'video/x-m4v', 'video/3gpp', 'video/3gpp2', 'video/webm', 'video/x-matroska',
])

function fileKind(file: FileRef): BodyKind {
  if (file.voice) return 'voice'
  if (file.vnote) return 'round'
  const [type = ''] = String(file.mime ?? '').toLowerCase().split(';')
  return VIDEOS.has(type.trim()) ? 'video' : INLINE_IMG.has(type.trim()) ? 'picture' : 'file'
}

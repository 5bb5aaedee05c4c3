/** What the client remembers of a channel beside its record. It lives as long as the record does. */
import type { RelayEntry } from '../net/index.ts'
import { recordReplaced } from '../state/news.ts'
import type { Hex } from '../state/types.ts'

export interface ChannelMemory {
  /** By relay: what it last answered to the owner's own poll, and when the owner last gave it something. */
  heads: Map<string, { at: number; hasFeed: boolean; headI: number }>
  givenAt: Map<string, number>
  /** What the last restoring did, said in the channel itself until it is left. */
  healNote?: string
  /** Who last had what was looked for. Mostly it has the next one too, and nobody else hears of that. */
  lastHad?: RelayEntry
  /** Which relays were in reach when holes were last looked at, and when one came that had not been there. */
  near?: readonly RelayEntry[]
  nearerAt?: number
  /** Since when the row goes on with pieces of a file whose post is not out yet. */
  filesSince?: number
  /** How far these pieces went when relays were last asked. */
  filesEnd?: number
  /** How far they went at an earlier look. Up to there whole posts may lie among them, and the row is read piece by piece. */
  filesFirst?: number
  filesFirstAt?: number
  /** When its picture was last asked for once more. */
  faceAt?: number
  /** Some relay has the owner's word on the newest post. */
  hasWord?: boolean
}

const channels = new Map<Hex, ChannelMemory>()
recordReplaced.on(() => channels.clear())

export function memoryOf({ id }: { id: Hex }): ChannelMemory {
  const known = channels.get(id) ?? { heads: new Map(), givenAt: new Map() }
  channels.set(id, known)
  return known
}
/** The row goes on with something that is read. */
export function passedFiles(memory: ChannelMemory): void {
  delete memory.filesSince
  delete memory.filesEnd
  delete memory.filesFirst
  delete memory.filesFirstAt
}
export const forgetChannel = (id: Hex): void => void channels.delete(id)

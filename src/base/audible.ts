/**
 * Who may be heard: notes, films, recordings and calls ask here, and know nothing of each other. Whoever begins makes all others
 * stand still, to be gone on with by hand; while somebody records, nothing else begins. A microphone or camera that is on is seen:
 * who holds one names the sheet that shows it, and whatever closes that sheet ends it.
 */
export interface Audible {
  /** Nothing of it is lost. */
  rest?(): void
  /** The stored file that is heard right now: it stays until it was heard. */
  plays?(): string | undefined
  /** From the press to the last word about what was recorded. */
  records?(): boolean
  /** A call rings or runs: nothing starts into it by itself. */
  talks?(): boolean
  /** The sheet in which a person sees that a microphone or camera is on, by its id; nothing while none is. */
  shownIn?(): string | undefined
  /** That sheet was closed, by whomever. */
  unseen?(): void
}

const all = new Set<Audible>()

/** Once for each of them, beside what it speaks of. */
export function joinAudible(one: Audible): Audible {
  all.add(one)
  return one
}

export function hush(mine?: Audible): void {
  for (const other of [...all]) if (other !== mine) other.rest?.()
}

export function sheetClosed(id: string): void {
  for (const one of [...all]) if (one.shownIn?.() === id) one.unseen?.()
}

const some = (is: (one: Audible) => boolean | undefined): boolean => [...all].some(is)
export const isHeard = (file: string | undefined): boolean => !!file && some((one) => one.plays?.() === file)
export const isRecording = (): boolean => some((one) => one.records?.())
export const isOnPhone = (): boolean => some((one) => one.talks?.())

/** Whether somebody has this sheet before their eyes. Knows the page. */
let isSeen = (_sheet: string): boolean => true
export const plugEyes = (real: typeof isSeen): void => void (isSeen = real)
/** What was recorded leaves by itself only while its author looks at it, and is in no call. All else waits for a press. */
export const mayLeaveUnasked = (mine: Audible): boolean => !isOnPhone() && isSeen(mine.shownIn?.() ?? '')

/** Notices that came while nobody could see them wait for the return to the front. */
export interface Notice {
  kind: 'contact' | 'group'
  id: string
  title: string
  body: string
  onOpen?: () => void
  /** What it says once somebody can see it; nothing: it was taken back or read meanwhile. */
  later?: () => string | undefined
}

export const cidOf = ({ kind, id }: Pick<Notice, 'kind' | 'id'>): string => `${kind}:${id}`

const WAITING_MAX = 12
let waiting: Notice[] = []

export function defer(notice: Notice): void {
  if (waiting.length < WAITING_MAX) waiting.push(notice)
}

/** One a conversation: its last words, at the place where it first spoke up. */
export function takeDeferred(): Notice[] {
  const last = new Map<string, Notice>()
  for (const notice of waiting) last.set(cidOf(notice), notice)
  waiting = []
  return [...last.values()]
}

/** Pixels from the start of the touch, up is negative. */
export interface Travel {
  dx: number
  dy: number
}
const SLOP = 10
const SWIPE_PX = 48
const FLICK_PX = 24
const FLICK_MS = 350

/** Below it a touch is still a tap. */
export const isTap = ({ dx, dy }: Travel): boolean => Math.abs(dx) < SLOP && Math.abs(dy) < SLOP
export const goesUp = ({ dx, dy }: Travel): boolean => dy < 0 && Math.abs(dx) <= 1.6 * Math.abs(dy)
export const isFling = ({ dy }: Travel, ms: number): boolean => dy <= -SWIPE_PX || (dy <= -FLICK_PX && ms < FLICK_MS)

/** Many paths make the same region stale at once: whatever was marked is painted once, on the next frame. */
import type { Region } from '../base/screens.ts'

export interface Painters {
  /** The list paints the navigation and the window's title with it. */
  renderContacts(): void
  renderNav(): void
  renderChat(): void
}
let painters: Painters = { renderContacts() {}, renderNav() {}, renderChat() {} }
export function plugPainters(real: Painters): void {
  painters = real
}

const dirty = new Set<Region>()
let frame: number | undefined
let timer: ReturnType<typeof setTimeout> | undefined

export function markDirty(...regions: Region[]): void {
  for (const region of regions) dirty.add(region)
  if (frame === undefined && timer === undefined) schedule()
}

/**
 * A hidden page gets no frames, yet its title counts the unread messages. So a hidden page paints on a timer, also when
 * it was hidden after the mark was made.
 */
function schedule(): void {
  if (document.hidden) {
    timer = setTimeout(flush, 16)
  } else {
    frame = requestAnimationFrame(flush)
    document.addEventListener('visibilitychange', reschedule, { once: true })
  }
}

function reschedule(): void {
  if (frame === undefined) return
  cancelAnimationFrame(frame)
  frame = undefined
  schedule()
}

function flush(): void {
  frame = timer = undefined
  document.removeEventListener('visibilitychange', reschedule)
  // Before any painting: what is marked meanwhile gets a frame of its own.
  const marked = new Set(dirty)
  dirty.clear()
  if (marked.has('contacts')) painters.renderContacts()
  else if (marked.has('nav')) painters.renderNav()
  if (marked.has('chat')) painters.renderChat()
}

const FRAME_MS = 1000

/** Settles once what was marked is on the screen. A page that nobody looks at any more gets no frame, and goes on without. */
export function painted(): Promise<void> {
  return new Promise((done) => {
    requestAnimationFrame(() => setTimeout(done))
    setTimeout(done, document.hidden ? 0 : FRAME_MS)
  })
}

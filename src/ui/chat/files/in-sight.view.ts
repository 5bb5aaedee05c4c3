/**
 * Photos of an opened chat are unsealed as they are looked at: a dozen at once would hold up every press. Those out of sight
 * follow one by one while nothing else happens, so that the viewer finds them all.
 */
import { whenIdle } from '../../../base/time.ts'

const IDLE_MS = 1000
const waiting = new Map<Element, () => Promise<void>>()
let watch: IntersectionObserver | undefined
let following = false

export function openInTurn(photo: Element, open: () => Promise<void>): void {
  waiting.set(photo, open)
  if (typeof IntersectionObserver === 'function') {
    watch ??= new IntersectionObserver((seen) => {
      for (const { target, isIntersecting } of seen) if (isIntersecting) void start(target)
    })
    watch.observe(photo)
  }
  if (!following) void followUp()
}

async function start(photo: Element): Promise<void> {
  const open = waiting.get(photo)
  waiting.delete(photo)
  watch?.unobserve(photo)
  await open?.()
}

async function followUp(): Promise<void> {
  following = true
  while (waiting.size) {
    await new Promise<void>((resolve) => whenIdle(resolve, IDLE_MS))
    // The newest first. One that left the page is nobody's any more.
    const next = [...waiting.keys()].at(-1)
    if (next?.isConnected) await start(next)
    else if (next) {
      waiting.delete(next)
      watch?.unobserve(next)
    }
  }
  following = false
}

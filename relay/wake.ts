/** Tells a notifier that something came for somebody whose client is closed. It learns a tag that means nothing elsewhere. */
import { hex } from '../src/base/bytes.ts'
import { MINUTE_MS } from '../src/base/time.ts'
import type { Journal } from './journal.ts'

const ANSWER_MS = 10_000
const MAX_REMEMBERED = 10_000

export type Wake = (tag: Uint8Array) => void

/** Posts each tag at most once a minute. Nobody waits for it, and a notifier that is down costs nothing but the notice. */
export function wakeBy(address: string | undefined, clock: () => number, journal: Journal): Wake {
  if (!address) return () => {}
  /** When each tag was posted, the latest last. */
  const posted = new Map<string, number>()
  return (tag) => {
    const name = hex(tag)
    const now = clock()
    if (now - (posted.get(name) ?? -MINUTE_MS) < MINUTE_MS) return
    posted.delete(name)
    posted.set(name, now)
    if (posted.size > MAX_REMEMBERED) posted.delete(posted.keys().next().value!)
    fetch(address, { method: 'POST', body: name, signal: AbortSignal.timeout(ANSWER_MS) })
      .then(async (answer) => {
        await answer.body?.cancel()
        if (!answer.ok) journal.count('notifier refused')
      })
      .catch(() => journal.count('notifier not reached'))
  }
}

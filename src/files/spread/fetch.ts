/** Blobs that lie in channels' rows, for whoever shows or saves them. All share one line, and take turns at it. */
import { Job, type Fetched, type Wanted } from './job.ts'
import { beginAnew, hasRoom, ptxNow } from './pace.ts'

/** Never fails, and resolves when nothing is being stored any more. */
export function ptxFetch(wanted: Wanted): Promise<Fetched> {
  if (wanted.count <= 0) return Promise.resolve({ v: 'ok', bytes: 0 })
  return new Promise((resolve) => {
    if (!jobs.length) beginAnew()
    jobs.push(new Job(wanted, resolve, { moved: pump, left: (job) => void jobs.splice(jobs.indexOf(job), 1) }))
    pump()
  })
}

export const jobs: Job[] = []
export const ptxRuns = (): boolean => jobs.length > 0
let turn = 0
let timer: ReturnType<typeof setTimeout> | undefined

/** Sends out what may leave now. Blobs take turns. */
function pump(): void {
  clearTimeout(timer)
  let wakeAt = Infinity
  const wake = (at: number): void => void (wakeAt = Math.min(wakeAt, at))
  try {
    while (hasRoom() && launchNext(wake));
  } catch {
    // Whoever waits may try again, which is better than to wait for ever.
    for (const job of [...jobs]) job.end('net')
  }
  if (jobs.length && wakeAt < Infinity) timer = setTimeout(pump, Math.max(10, wakeAt - ptxNow()))
}

function launchNext(wake: (at: number) => void): boolean {
  const queue = [...jobs]
  for (let step = 0; step < queue.length; step++) {
    const place = (turn + step) % queue.length
    const job = queue[place]!
    const next = job.next(ptxNow(), wake)
    if (!next) continue
    turn = place + 1
    void job.ask(next).then(pump)
    return true
  }
  return false
}

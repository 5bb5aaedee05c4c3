/** A newer release for a page that runs on: found by itself, fetched whole, and taken only then. */
import { SHELL_CACHE, type ToWorker } from '../worker/names.ts'

/** Longer than a whole release takes on a poor line. */
const RENEW_MS = 120_000

/** `running`: the table of files of the page that runs here. False without an answer. */
export async function newerRelease(running: string): Promise<boolean> {
  try {
    const answer = await fetch('/', { cache: 'no-store' })
    const page = answer.ok ? await answer.text() : ''
    return page.includes('<script type="importmap">') && !page.includes(running)
  } catch {
    return false
  }
}

/**
 * The newest page with all its files lies on this device, or can at least be had: a reload will bring it. Until then
 * everything that works stays. The worker itself is renewed first, for it decides which release is to be trusted.
 */
export async function fetchNewest(): Promise<boolean> {
  const registrations = (await navigator.serviceWorker?.getRegistrations().catch(() => [])) ?? []
  for (const registration of registrations) await registration.update().catch(() => {})
  for (const { waiting, active } of registrations) {
    const worker = waiting ?? active
    if (!worker) continue
    if (!(await renewedBy(worker))) return false
    waiting?.postMessage('skipWaiting' satisfies ToWorker)
  }
  if (!registrations.length && !(await fetch('/', { cache: 'reload' }).then(({ ok }) => ok, () => false))) return false
  await purgeSwCaches()
  return true
}

function renewedBy(worker: ServiceWorker): Promise<boolean> {
  return new Promise((done) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = ({ data }: MessageEvent<boolean>) => done(data)
    setTimeout(() => done(false), RENEW_MS)
    worker.postMessage({ t: 'renew' } satisfies ToWorker, [port2])
  })
}

/** Copies that nobody answers from any more. What the worker has just taken stays: it is all that opens without a network. */
export async function purgeSwCaches(): Promise<void> {
  try {
    for (const name of await caches.keys()) if (name !== SHELL_CACHE) await caches.delete(name)
  } catch {
    // Without such stores there is nothing to clear away.
  }
}

/**
 * The screen stays on while the client is in front. An account that locks as soon as the screen goes dark would then never be locked:
 * there the screen goes dark as ever, except during a call.
 */
const LOOK_MS = 2000

let held: WakeLockSentinel | undefined
let mayRest = (): boolean => false

export async function requestWakeLock(): Promise<void> {
  if (held || mayRest() || !navigator.wakeLock) return
  try {
    const lock = await navigator.wakeLock.request('screen')
    held = lock
    lock.addEventListener('release', () => {
      if (held === lock) held = undefined
    })
  } catch {
    // A flat battery, or a page that is hidden again.
  }
}

export function releaseWakeLock(): void {
  void held?.release().catch(() => {})
  held = undefined
}

/** Once: a call may begin and end while the client stays in front, and its owner choose another lock. */
export function letScreenRest(when: () => boolean): void {
  mayRest = when
  setInterval(() => {
    if (document.hidden) return
    if (mayRest()) releaseWakeLock()
    else void requestWakeLock()
  }, LOOK_MS)
}

/**
 * A long press or a swipe on a button of the composer ends in a click that is no tap. It is eaten once, and only if it
 * comes right after the release: a gesture without a click leaves nothing behind.
 */
const LP_EAT_MS = 400

export let gesture = false
let lapse: ReturnType<typeof setTimeout> | undefined

/** A gesture was recognised; its click comes on release, however long the finger stays. */
export function lpArm(): void {
  gesture = true
  clearTimeout(lapse)
  lapse = undefined
}

/** Some pointer left the screen, wherever that was. */
export function lpExpire(): void {
  if (!gesture || lapse !== undefined) return
  lapse = setTimeout(() => {
    gesture = false
    lapse = undefined
  }, LP_EAT_MS)
}

/** True for the one click that belongs to the gesture. */
export function lpEat(): boolean {
  if (!gesture) return false
  gesture = false
  clearTimeout(lapse)
  lapse = undefined
  return true
}

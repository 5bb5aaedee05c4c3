/** Whether a card may come up now: never over something else, and never under a hand that is at work. */
import { isRecording } from '../../base/audible.ts'
import { device } from '../../base/device.ts'
import { since, now } from '../../base/time.ts'
import { inCall } from '../../calls/index.ts'
import { callOverlayOpen } from '../../calls/index.view.ts'
import { el, isCovered } from '../../kit/index.view.ts'
import { run } from '../../state/run.ts'
import { state } from '../../state/state.ts'
import { keys, may } from '../../vault/index.ts'

export type Obstacle = 'acct' | 'lock' | 'call' | 'hidden' | 'ui' | 'typing' | 'media' | 'boot' | 'input'

/** When the person came back, and when they last touched something. */
export const last = { back: 0, input: 0 }

/** Milliseconds of quiet after each. A driven browser may shorten them. */
function calm(): { back: number; input: number } {
  const [back, input] = navigator.webdriver ? (device.get('zelna_test_bkcalm') ?? '').split(',').map(Number) : []
  return back! >= 0 && input! >= 0 ? { back: back!, input: input! } : { back: 15_000, input: 10_000 }
}

/** They cover little, but ask for something as well. */
const NOTICES = '#pwaDurability, #installGate, #relWarn, .incard'
const EDITABLE = '[contenteditable], textarea, select, input:not([type=checkbox], [type=radio], [type=range], [type=button])'

const onScreen = (selector: string): boolean =>
  [...document.querySelectorAll(selector)].some((element) => element.checkVisibility({ visibilityProperty: true }))
const sounds = (): boolean => onScreen('#miniPlay')
  || [...document.querySelectorAll<HTMLMediaElement>('video, audio')].some(({ paused, ended, muted }) => !paused && !ended && !muted)

const obstacles: Record<Obstacle, () => boolean> = {
  acct: () => !run._stateLoaded || !state.account || !keys.vaultKey || !may('represent'),
  lock: () => onScreen('#mUnlock.show'),
  call: () => inCall() || callOverlayOpen(),
  hidden: () => document.hidden,
  ui: () => isCovered() || onScreen(NOTICES),
  typing: () => !!el<HTMLTextAreaElement>('text')?.value.trim() || !!document.activeElement?.matches(EDITABLE) || isRecording(),
  media: sounds,
  boot: () => since(last.back) < calm().back,
  input: () => since(last.input) < calm().input,
}

/** The first of them, in this order. */
export const standing = (): Obstacle | undefined => (Object.keys(obstacles) as Obstacle[]).find((name) => obstacles[name]())

export function obstacle(): Obstacle | undefined {
  const found = standing()
  // Who unlocks or returns has something in mind.
  if (found === 'acct' || found === 'lock' || found === 'hidden') last.back = now()
  return found
}

export function watchCalm(): void {
  last.back = last.input = now()
  for (const type of ['pointerdown', 'pointermove', 'keydown', 'touchstart', 'wheel', 'input']) {
    document.addEventListener(type, ({ isTrusted }) => {
      if (isTrusted) last.input = now()
    }, { capture: true, passive: true })
  }
  const back = (): void => {
    if (!document.hidden) last.back = now()
  }
  document.addEventListener('visibilitychange', back)
  addEventListener('focus', back)
}

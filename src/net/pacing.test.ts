import { afterEach, beforeEach, expect, test } from 'vitest'
import { HandClock } from './harness.fixture.ts'
import { followTray, loopMult, loopSleep, loopWake } from './pacing.ts'
import { plugWorld } from './world.ts'

const page = globalThis as { __zelnaHidden?: boolean }
let clock: HandClock
let unplug: () => void
beforeEach(() => {
  clock = new HandClock()
  unplug = plugWorld(clock.world)
})
afterEach(() => {
  unplug()
  delete page.__zelnaHidden
})

/** When one step of a loop ends, in ms from now. */
async function lasts(baseMs: number, whatHappens: () => Promise<void>): Promise<number> {
  const from = clock.now
  let until = 0
  void loopSleep(baseMs, loopMult()).then(() => (until = clock.now))
  await whatHappens()
  while (!until) await clock.pass(100)
  return until - from
}

test('what is written after a while in the tray leaves as promptly as ever', async () => {
  followTray(loopWake)
  page.__zelnaHidden = true
  expect(await lasts(1700, () => clock.pass(0))).toBe(34_000)
  expect(await lasts(1700, async () => {
    await clock.pass(2000)
    page.__zelnaHidden = false
  })).toBeLessThan(4000)
  // One that ends sooner by itself keeps its end.
  page.__zelnaHidden = true
  expect(await lasts(1700, async () => {
    await clock.pass(33_000)
    page.__zelnaHidden = false
  })).toBe(34_000)
})

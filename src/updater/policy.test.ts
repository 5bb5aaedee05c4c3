/*
 * Checks when a release may be fetched without being asked for: on which networks, after what
 * spread, and how soon again after a failure. It also checks the one message after an
 * installation. The device store is new for each test, so moments that the policy keeps there do
 * not leak from one test to the next, and the fake clock lets days pass at once. Most tests set
 * nup.status by hand in place of a shell's answer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { plugScreens, type Screens } from '../base/screens.ts'
import { DAY_MS, HOUR_MS, MINUTE_MS, now } from '../base/time.ts'
import { plugUpdater, type Descriptor, type NupNative, type Status } from './native.ts'
import { nupAutoAllowed, nupCheckUpdated, nupNetOk, nupRetryFailed, nupRolloutDeadline } from './policy.ts'
import { NUP_LS, NUP_LS_PENDING, nupLsNum, nupLsSetNum } from './settings.ts'
import { nup, onNupChange, setState } from './state.ts'

vi.mock('../vault/index.ts', async (real) => ({ ...(await real<object>()), keys: {} }))

const on = (platform: 'android' | 'windows') => plugUpdater({ platform } as NupNative)
beforeEach(() => {
  vi.useFakeTimers()
  device.plug(memoryStore())
  on('android')
})
afterEach(() => {
  nup.status = null
  vi.useRealTimers()
})
const release: Descriptor = { seq: 7, id: 'a'.repeat(32) }

// The two booleans are the answers at once and after a week. A network that says nothing counts as
// metered. Urgency 2 or an outdated client gets past the price, but urgency does not get past
// dataSaver, not even after the week.
test.each<[string, Descriptor, Status | null, boolean, boolean]>([
  ['a free network', release, { metered: false }, true, true],
  ['one that says nothing of its price', release, {}, false, true],
  ['a metered one', release, { metered: true }, false, true],
  ['saving data', { ...release, urgency: 2 }, { metered: true, dataSaver: true }, false, false],
  ['an urgent release on a metered one', { ...release, urgency: 2 }, { metered: true }, true, true],
  ['an outdated client on a metered one', { ...release, outdated: true }, { metered: true }, true, true],
])('on a phone, %s: allowed at once %s, after a week %s', (_case, desc, status, atOnce, later) => {
  nup.status = status
  expect(nupNetOk(desc, false)).toBe(atOnce)
  // One millisecond past the week, so the result does not hang on how the exact limit is compared.
  vi.advanceTimersByTime(7 * DAY_MS + 1)
  expect(nupNetOk(desc, false)).toBe(later)
})

test('switched off, only an outdated client fetches by itself, and only where it costs nothing', () => {
  device.set(NUP_LS.auto, '0')
  nup.status = { metered: false }
  expect([nupAutoAllowed(release), nupAutoAllowed({ ...release, outdated: true })]).toEqual([false, true])
  nup.status = { metered: true }
  // Stricter than nupNetOk, which lets an outdated client use a metered phone network while
  // fetching by itself is on.
  expect(nupAutoAllowed({ ...release, outdated: true })).toBe(false)
  on('windows')
  expect(nupAutoAllowed({ ...release, outdated: true })).toBe(true)
})

test('a release that is spread over hours has one moment on each device, kept over a restart', () => {
  // 500 hours are cut to at most 72. The number beyond 32 bits is kept under 5, its remainder by 2
  // ** 32, which the next lines rely on.
  const drawn = nupRolloutDeadline(2 ** 32 + 5, 0, 500)
  expect(drawn - now()).toBeLessThan(72 * HOUR_MS)
  // The moment drawn before wins over the new arguments, which would otherwise mean no wait, as 6
  // shows below.
  expect([nupRolloutDeadline(5, 2, 0), nupLsNum(`${NUP_LS.jitter}5`)]).toEqual([drawn, drawn])
  expect(nupRolloutDeadline(6, 2, 48)).toBe(now())
})

test('a clock that was years ahead for a while holds no release back once it is right again', () => {
  vi.setSystemTime('2031-01-01')
  nup.status = { metered: true }
  const asks = (): boolean[] => [nupAutoAllowed({ ...release, rollout_h: 48 }), nupNetOk(release, false)]
  // Called for what it leaves behind: moments noted under the wrong clock, years ahead of the
  // right one.
  asks()
  nupLsSetNum(NUP_LS.lastauto, now())
  vi.setSystemTime('2027-01-01')
  // Asked once more under the right clock, so that the waits can start afresh from here; 8 days
  // then cover both the week and the 48 hours.
  asks()
  vi.advanceTimersByTime(8 * DAY_MS)
  expect(asks()).toEqual([true, true])
})

test('a release that the shell refuses is asked for again, more seldom each time, until it takes one', async () => {
  vi.setSystemTime('2027-02-01')
  const asked: number[] = []
  const status = async () => {
    asked.push(now())
    // With an error nupAdoptStatus changes nothing, so the state stays 'failed' and the next try
    // is due.
    return { error: 'busy' }
  }
  plugUpdater({ platform: 'windows', status } as unknown as NupNative)
  const end = onNupChange(nupRetryFailed)
  const begun = now()
  setState('failed')
  await vi.advanceTimersByTimeAsync(400 * MINUTE_MS)
  // The gaps are 10, 20, 40, 80, 120 and 120 minutes: doubled each time up to two hours. The next
  // would come at 510, after the 400 that pass here.
  expect(asked.map((at) => (at - begun) / MINUTE_MS)).toEqual([10, 30, 70, 150, 270, 390])
  setState('idle')
  await vi.advanceTimersByTimeAsync(DAY_MS)
  setState('failed')
  await vi.advanceTimersByTimeAsync(10 * MINUTE_MS)
  // Only one more than the six before: nothing was asked during the idle day, and the gap began at
  // 10 minutes again.
  expect(asked.length).toBe(7)
  setState('idle')
  end()
})

test('whoever pressed Install is told once that it worked', () => {
  const said: string[] = []
  plugScreens({ toast: (text) => void said.push(text) } as Screens)
  device.set(NUP_LS_PENDING, '1.2.3')
  // The installed version is not known yet, so nothing is said and the pending mark has to stay
  // for the next call.
  nupCheckUpdated()
  nup.status = { name: '1.2.3' }
  nupCheckUpdated()
  nupCheckUpdated()
  expect([said.length, device.get(NUP_LS_PENDING)]).toEqual([1, null])
})

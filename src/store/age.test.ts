/*
 * Checks the age rules and the emptiness check against an in-memory store and a clock that moves
 * only when told. Every test begins without a birth stamp and with cleared state. Accounts are
 * aged by writing an earlier stamp, not by advancing the clock, which only the timer test does.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { device, memoryStore } from '../base/device.ts'
import { DAY_MS } from '../base/time.ts'
import { clearState, SAVED_KEY, state } from '../state/state.ts'
import type { Contact } from '../state/types.ts'
import { acctAged, ageTimerArm, BORN_KEY, freshEmpty } from './age.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: 1_700_000_000_000 })
  device.plug(memoryStore())
  clearState()
})
const born = (ago: number) => void device.set(BORN_KEY, String(Date.now() - ago))

test('an account has its first day, and an unstamped one is as old as the caller says', () => {
  expect([acctAged(true), acctAged(false)]).toEqual([true, false])
  // One millisecond short of a day is still the first day, and a stamp overrules the caller's
  // answer in both directions.
  born(DAY_MS - 1)
  expect(acctAged(true)).toBe(false)
  born(DAY_MS)
  expect(acctAged(false)).toBe(true)
})

test('the day ends once, a second later, also for a page left open', () => {
  const ended = vi.fn()
  // Born now, a full day is left and the timer is set. At exactly one day nothing is left, and a
  // birth 1 ms ahead leaves more than a day: neither sets a timer.
  for (const [ago, times] of [[0, 1], [DAY_MS, 0], [-1, 0]] as const) {
    born(ago)
    ageTimerArm(ended)
    vi.advanceTimersByTime(DAY_MS + 999)
    expect(ended).not.toHaveBeenCalled()
    vi.advanceTimersByTime(1)
    expect(ended).toHaveBeenCalledTimes(times)
    ended.mockClear()
  }
})

test('an account with anything to lose is never "empty"', () => {
  // Without a stamp the answer is no, even with nothing held.
  expect(freshEmpty()).toBe(false)
  born(0)
  const person = (messages: unknown[]) => ({ messages }) as Contact
  state.contacts[SAVED_KEY] = person([])
  // Every account gets them, for names to come.
  const ns = { v: 1, next: 0, names: [], chain: 'ab' }
  state.nsVault = { nsMaster: 'ab', ns }
  expect(freshEmpty()).toBe(true)
  // Each entry alone must turn the answer to false. In the last one `ns` is a string, so its
  // `next` is undefined rather than 0, and a shape nobody knows counts as something to lose.
  const held: (() => void)[] = [
    () => void (state.contacts[SAVED_KEY] = person([{}])),
    () => void (state.contacts['ab'] = person([])),
    () => void state.invites.push({} as never),
    () => void (state.groups['ab'] = {} as never),
    () => void (state.channels['ab'] = {} as never),
    () => void (state.nsVault = { nsW2: 'money' }),
    () => void (state.nsVault = { ns: { ...ns, names: [{}] } }),
    () => void (state.nsVault = { ns: { ...ns, next: 1 } }),
    () => void (state.nsVault = { ns: { ...ns, away: { names: [{}] } } }),
    () => void (state.nsVault = { ns: 'of a later version' }),
  ]
  for (const fill of held) {
    clearState()
    fill()
    expect(freshEmpty(), String(fill)).toBe(false)
  }
})

import { beforeEach, expect, test, vi } from 'vitest'
import { Health } from './health.ts'

let health: Health
const at = (ms: number) => vi.setSystemTime(ms)
const see = (...up: string[]) => health.watch(['a', 'b', 'c'].map((key) => ({ key, isUp: up.includes(key) })))
beforeEach(() => {
  vi.useFakeTimers()
  at(1e9)
  health = new Health()
  see('a', 'b', 'c')
})

test('an entry that fails twice rests until it answers again, or ten minutes are over', () => {
  health.failed('a')
  expect(health.isSick('a')).toBe(false)
  health.failed('a')
  expect(health.isSick('a')).toBe(true)
  health.answered('a', 50)
  expect(health.isSick('a')).toBe(false)
  health.failed('a')
  at(1e9 + 600_000)
  expect(health.isSick('a')).toBe(false)
})

test('a device that loses its network blames nobody, but for who lied', () => {
  health.ban('a', true)
  health.ban('b', false)
  at(1e9 + 30_000)
  expect(see()).toBe(1e9 - 30_000)
  expect([health.isBanned('a'), health.isBanned('b'), health.isOffline]).toEqual([undefined, 'hostile', true])
  health.ban('c', true)
  health.failed('c')
  health.failed('c')
  at(1e9 + 200_000)
  expect(see('a', 'b', 'c')).toBe(1e9 - 30_000)
  expect([health.isBanned('c'), health.isSick('c'), health.isOffline]).toEqual([undefined, false, false])
})

test('one relay that goes and comes is its own fault', () => {
  for (let i = 0; i < 3; i++) {
    see('a', 'b')
    see('a', 'b', 'c')
  }
  expect([health.isSick('c'), health.isSick('a'), health.isOffline]).toEqual([true, false, false])
})

test('the wait for an answer follows what an entry needs, and the slowest is left out', () => {
  expect(health.patienceMs('a')).toBe(10_000)
  for (const [key, ms] of [['a', 500], ['b', 2000], ['c', 9000]] as const) health.answered(key, ms)
  expect(['a', 'b', 'c'].map((key) => [health.patienceMs(key), health.isSlow(key, ['a', 'b', 'c'])]))
    .toEqual([[4000, false], [8000, false], [10_000, true]])
})

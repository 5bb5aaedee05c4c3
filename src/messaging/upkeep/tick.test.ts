import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { coreInit, set_delivery_v2 } from '../../core/index.ts'
import { m2Load, mail } from '../mail/state.ts'
import { m2Tick } from './tick.ts'

const DAY = 86_400_000
beforeAll(async () => {
  await coreInit()
  set_delivery_v2(true)
})
beforeEach(() => m2Load())
afterEach(() => vi.restoreAllMocks())

test('upkeep that fails never keeps mail from being fetched', () => {
  const told = vi.spyOn(console, 'warn').mockImplementation(() => {})
  mail.m2!.q.free()
  expect(m2Tick).not.toThrow()
  expect(told).toHaveBeenCalledOnce()
})

test('a clock that ran ahead for a while hides no later absence', () => {
  m2Load({ on: Date.now() + 400 * DAY })
  m2Tick()
  expect(mail.m2!.on).toBeLessThanOrEqual(Date.now())
})

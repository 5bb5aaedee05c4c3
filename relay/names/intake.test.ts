/*
 * Checks when Intake hands an entry on to the order. A house of stubs lets entries pass, with a
 * clock and a give() that each test sets; submit() has to come before tick(), which gives only
 * what was kept.
 */
import { beforeAll, expect, test } from 'vitest'
import { coreInit } from '../../src/core/index.ts'
import { NO_HOLD, T0 } from '../../src/registry/index.ts'
import { ENTRY, writeEntry } from '../../src/wire/names/index.ts'
import { Intake, type IntakeHouse } from './intake.ts'

beforeAll(() => coreInit())

const entry = writeEntry({ type: ENTRY.alive, body: new Uint8Array(100).fill(1), auth: new Uint8Array(64) })
const intakeWith = (give: (entry: Uint8Array) => void, now: () => number): Intake => new Intake({
  state: { isOfUse: () => true }, entries: { faultAtDoor: async () => undefined }, order: { give }, store: { commit: async () => {} }, now, chance: () => 0.5,
} as unknown as IntakeHouse)

test('what could not be looked at while the disk failed goes on afterwards', async () => {
  const given: Uint8Array[] = []
  let fails = true
  const intake = intakeWith((one) => {
    if (fails) throw new Error('the disk fails')
    given.push(one)
  }, () => T0 + 1000)
  await intake.submit(entry, NO_HOLD)
  expect(() => intake.tick()).toThrow()
  fails = false
  intake.tick()
  expect(given).toEqual([entry])
})

test('nobody fills the room for entries with some that shall wait until their stamps are worth nothing', async () => {
  let now = T0 + 1000
  const given: Uint8Array[] = []
  const intake = intakeWith((one) => given.push(one), () => now)
  await intake.submit(entry, { kind: 4, a: now - T0 + 30 * 86_400, b: 0 })
  intake.tick()
  expect(given).toEqual([])
  // The wait of 30 days is cut to 600 seconds, counted from the submit. The tick at 0 seconds
  // therefore holds the entry back, and at 601 its time has passed.
  now += 601
  intake.tick()
  expect(given).toEqual([entry])
})

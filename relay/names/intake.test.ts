import { expect, test } from 'vitest'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { T0 } from '../../src/registry/index.ts'
import { ENTRY, writeEntry } from '../../src/wire/names/index.ts'
import { Intake, type IntakeHouse } from './intake.ts'

test('nobody fills the room for entries with some that shall wait until their stamps are worth nothing', async () => {
  await coreInit()
  let now = T0 + 1000
  const given: Uint8Array[] = []
  const intake = new Intake({
    state: { isOfUse: () => true }, entries: { faultAtDoor: async () => undefined }, order: { give: (entry: Uint8Array) => given.push(entry) },
    store: { commit: async () => {} }, now: () => now, chance: () => 0.5,
  } as unknown as IntakeHouse)
  const entry = writeEntry({ type: ENTRY.alive, body: randomBytes(100), auth: randomBytes(64) })
  await intake.submit(entry, { kind: 4, a: now - T0 + 30 * 86_400, b: 0 })
  intake.tick()
  expect(given).toEqual([])
  now += 601
  intake.tick()
  expect(given).toEqual([entry])
})

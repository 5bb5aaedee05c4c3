/*
 * Floods the pool with claims from lying relays, and checks that honest ones still get in and are
 * picked. The outcome is a fake, and time passes only where a test moves it.
 */
import { beforeAll, expect, test } from 'vitest'
import { coreInit } from '../../src/core/index.ts'
import { ENTRY } from '../../src/wire/names/index.ts'
import type { Outcome } from './order.ts'
import { Pool } from './pool.ts'

beforeAll(() => coreInit())

/** A claim by its look, of a thousand bytes. */
const claim = (number: number, isSound = true): Uint8Array => {
  const entry = new Uint8Array(1000)
  // Byte 3 is the mark that the fake `isSound` reads; the number set below gives each claim its
  // own id.
  entry.set([ENTRY.claim, 1, 0, isSound ? 1 : 0])
  new DataView(entry.buffer).setUint32(4, number)
  return entry
}

test('a relay that tells of nothing but nonsense keeps no claim of others out of a block', async () => {
  let now = 0
  const outcome = { isOfUse: () => true, keys: () => [], isSound: async (entry: Uint8Array) => ((now += 0.001), entry[3] === 1) } as unknown as Outcome
  const pool = new Pool(outcome, () => now)
  // The pool keeps 4000 of these. A pick has 1.5 s at 0.001 s a check, so about 1500 checks, and
  // by turns the honest five come among the first few.
  for (let i = 0; i < 30_000; i++) pool.add(claim(i, false), 'liar')
  const honest = [...[1, 2, 3].map((i) => claim(1e6 + i)), claim(1e6 + 4), claim(1e6 + 5)]
  honest.forEach((entry, i) => pool.add(entry, i < 4 ? `relay ${i % 2}` : undefined))
  expect(await pool.pick(0, new Set())).toEqual(honest)
  expect(now).toBeLessThan(1.6)
  // What was checked once takes no time again.
  for (let i = 0; i < 4; i++) await pool.pick(0, new Set())
  // The earlier picks have dropped all the nonsense, so only five checks are left, about 0.005 s.
  const before = now
  expect(await pool.pick(0, new Set())).toEqual(honest)
  expect(now - before).toBeLessThan(0.01)
})

test('many relays that tell of nonsense leave room for an honest one, and for what was handed in here', () => {
  const pool = new Pool({ isOfUse: () => true } as unknown as Outcome, () => 0)
  for (let i = 0; i < 30_000; i++) pool.add(claim(i), `liar ${i % 6}`)
  // Each liar holds about 3333 of the 20,000 places. The honest relay holds none, so an entry of
  // the largest holder makes way; a claim without a relay skips that test.
  expect([pool.add(claim(1e6), 'honest'), pool.add(claim(1e6 + 1))]).toEqual([true, true])
  expect(pool.own()).toEqual([claim(1e6 + 1)])
  expect(pool.add(claim(1e6 + 2), 'liar 0')).toBe(false)
})

/*
 * Checks the rules for fetching old mail and sending texts again, mostly as tables of days. Where
 * the code draws random numbers, the tests compare bounds, sets or lengths instead of exact
 * results.
 */
import { beforeAll, expect, test } from 'vitest'
import {
  mail2_elder_schedule, mail2_elder_tier, mail2_keep_d, mail2_missed_resend, mail2_next_resend, mail2_pick_elders,
} from './old-mail.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

const DAY = 86_400_000
const SENT = Date.UTC(2026, 0, 1)

// Days away, days the home relays keep, expected level. The limit belongs to the lower level: 30
// days away with 30 kept gives 0, while 31 passes both the home relays and level 1 and gives 2.
test.each([
  ['the home relays still cover the absence', 30, 30, 0],
  ['they state less than they could', 20, 10, 1],
  ['they pass mail on and keep nothing', 1, 0, 1],
  ['only long keepers remember', 31, 30, 2],
  ['only the longest keepers remember', 61, 30, 3],
  ['longer than anybody keeps mail', 400, 30, 3],
])('elders after an absence: %s', (_name, away, kept, level) => {
  expect(mail2_elder_tier(away * DAY, kept)).toBe(level)
})

test('a relay is believed as far as its level goes', () => {
  // A level above the highest counts as the highest, so 400 stated days at level 9 come down to
  // 97.
  expect([[10, 1], [400, 1], [400, 2], [400, 3], [400, 9], [0, 3]].map(([days, level]) => mail2_keep_d(days!, level!)))
    .toEqual([10, 30, 60, 97, 97, 0])
})

test('two elders of different families and high enough levels are picked', () => {
  const rows = (...families: number[]) => Uint8Array.from(families.flatMap((family) => Array(8).fill(family)))
  // Rows are tried in random order, so the picks are sorted before they are compared.
  const pick = (families: number[], levels: number[], need: number) =>
    [...mail2_pick_elders(rows(...families), Uint8Array.from(levels), need)].sort()
  // A need of 1 is raised to 2, which rules out row 1 with its level of 1.
  expect(pick([1, 2, 3], [3, 1, 2], 1)).toEqual([0, 2])
  expect(pick([1, 2, 3], [3, 3, 2], 3)).toEqual([0, 1])
  expect(pick([1, 1, 1], [3, 3, 3], 1)).toHaveLength(1)
  expect(pick([1, 2], [1, 1], 1)).toEqual([])
  expect(() => mail2_pick_elders(rows(1), Uint8Array.of(1, 2), 1)).toThrow()
})

test('every old-mail call has its own moment, at most ten minutes after the one before', () => {
  const plan = mail2_elder_schedule(200)
  const calls = [...plan].filter((_, i) => i % 2 === 0)
  // Odd places hold delays counted from the start, so a gap is the difference from the delay
  // before, and from 0 for the first.
  const gaps = [...plan].filter((_, i) => i % 2).map((at, i, all) => at - (all[i - 1] ?? 0))
  expect(calls.toSorted((x, y) => x - y)).toEqual([...Array(200).keys()])
  expect(calls).not.toEqual([...Array(200).keys()])
  expect(Math.min(...gaps)).toBeGreaterThanOrEqual(0)
  // One millisecond of slack, because subtracting summed fractions can land slightly above the cap
  // of 600,000.
  expect(Math.max(...gaps)).toBeLessThan(600_001)
  expect(mail2_elder_schedule(0)).toHaveLength(0)
})

test.each([
  ['a day after the first send', 0, 0, 1],
  ['a week after it', 1, 1, 7],
  ['two weeks after it', 7, 2, 14],
  ['no more', 14, 3, undefined],
  ['an old text, a day after its last resend', 40, 1, 41],
])('an unconfirmed text goes again: %s', (_name, last, tries, expected) => {
  expect(mail2_next_resend(SENT, SENT + last * DAY, tries)).toBe(expected === undefined ? -1 : SENT + expected * DAY)
})

test('resends that fell due offline are spread over half a day', () => {
  const moments = Array.from({ length: 50 }, () => mail2_missed_resend(SENT, SENT + DAY) - SENT - DAY)
  expect(Math.min(...moments)).toBeGreaterThanOrEqual(0)
  expect(Math.max(...moments)).toBeLessThanOrEqual(DAY / 2)
  // Fifty draws over twelve hours practically never fall within 2.4 hours of each other, so a
  // fixed delay would fail here.
  expect(Math.max(...moments) - Math.min(...moments)).toBeGreaterThan(DAY / 10)
})

import { beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { hex } from '../base/bytes.ts'
import { decode, decodeRequest, holdMark, holdWork, type RequestOf } from '../wire/index.ts'
import { grindHolds } from './binding.ts'
import { Mail2Holds, mail2_grind_hold, mail2_grind_hold_bits, mail2_hold_request } from './mail-holds.ts'
import { NOW } from './people.fixture.ts'
import { coreInit } from './start.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR
const WEEK = 7 * DAY
const id = (of: number) => new Uint8Array(16).fill(of)
let holds: Mail2Holds

beforeAll(() => coreInit())
beforeEach(() => {
  holds = new Mail2Holds()
})

/** The due records: mailbox, hour, extra work. */
function due(now: number, from = holds): [string, number, number][] {
  const records = from.takeDue(now)
  const view = new DataView(records.buffer)
  return Array.from({ length: records.length / 21 }, (_, i) =>
    [hex(records.subarray(i * 21, i * 21 + 16)), view.getUint32(i * 21 + 16), records[i * 21 + 20]!])
}
const hourAt = (ms: number) => Math.floor(ms / HOUR)

describe('work', () => {
  test('a mark is found in the slice that holds it, the same one by every way there', () => {
    const until = hourAt(NOW + 90 * DAY)
    const slice = 2 ** 18
    let start = 0
    let body: Uint8Array | undefined
    while (!(body = mail2_grind_hold(id(1), until, 0, start, slice))) start += slice
    const mark = decode(holdMark, body)
    expect([body.length, body[0], mark.mailbox, mark.untilHour]).toEqual([29, 1, id(1), until])
    expect(grindHolds(holdWork(mark), 20, mark.work)).toBe(true)
    expect(mail2_grind_hold_bits(id(1), until, 20, mark.work, 1)).toEqual(body)
    expect(mail2_grind_hold_bits(id(1), until, 20, mark.work - 1000, 1000)).toBeUndefined()
    expect((decodeRequest(mail2_hold_request(body)) as RequestOf<'Mail'>).mail).toEqual({ kind: 'Hold', mark })
  })

  test.each([[19, 0], [31, 0], [20, -1], [20, 2 ** 53], [NaN, 0]])('%d bits from try %d on are refused', (bits, start) => {
    expect(() => mail2_grind_hold_bits(id(1), 1, bits, start, 1)).toThrow()
  })

  test('tries beyond 32 bits are other tries', () => {
    expect(mail2_grind_hold_bits(id(1), 1, 30, 2 ** 34 - 5, 5)).toBeUndefined()
  })
})

describe('a mailbox of a session', () => {
  test('falls due within a week, waits for its answer, and is marked again before the mark ends', () => {
    expect(holds.nextDue()).toBe(-1)
    holds.add(id(1), 'a', NOW)
    expect(holds.nextDue()).toBeGreaterThanOrEqual(NOW + HOUR)
    expect(holds.nextDue()).toBeLessThanOrEqual(NOW + WEEK)

    const until = hourAt(NOW + 90 * DAY)
    expect(due(NOW + WEEK)).toEqual([[hex(id(1)), until, 0]])
    expect([due(NOW + WEEK), holds.nextDue()]).toEqual([[], -1])
    holds.sent(id(1), until)
    // Nobody has planned it again: a second mark would ask for nothing more.
    expect([due(NOW + 80 * DAY), holds.nextDue()]).toEqual([[], -1])
    holds.add(id(1), 'a', NOW + 30 * DAY)
    expect([due(NOW + 39 * DAY), due(NOW + 51 * DAY)]).toEqual([[], [[hex(id(1)), hourAt(NOW + 120 * DAY), 0]]])
  })

  test('planned again keeps one place and gets 90 days more; after them it is forgotten', () => {
    holds.add(id(1), 'a', NOW)
    holds.add(id(1), 'a', NOW + DAY)
    expect(holds.len).toBe(1)
    expect(due(NOW + 91 * DAY - 1)).toHaveLength(1)
    due(NOW + 91 * DAY)
    expect(holds.is_empty).toBe(true)
  })

  test('is marked in time although a clock that ran a year ahead had planned it', () => {
    const ahead = NOW + 365 * DAY
    for (const i of [1, 2]) holds.add(id(i), 'a', ahead)
    due(ahead + WEEK)
    holds.sent(id(1), hourAt(ahead + 90 * DAY))
    holds.failed(id(2), ahead + WEEK)
    for (const i of [1, 2]) holds.add(id(i), 'a', NOW)
    expect(due(NOW + HOUR)).toHaveLength(2)
  })

  test('gets a fresh moment when the mark failed, and none once it left the plan', () => {
    for (const i of [1, 2, 3]) holds.add(id(i), `${i}`, NOW)
    due(NOW + WEEK)
    holds.failed(id(1), NOW + WEEK)
    expect(holds.nextDue()).toBeGreaterThan(NOW + WEEK)
    holds.remove(id(2))
    holds.retainOwners('1')
    expect([1, 2, 3].map((i) => holds.maySend(id(i)))).toEqual([true, false, false])
    holds.failed(id(2), NOW)
    holds.sent(id(3), 1)
    expect(holds.len).toBe(1)
  })
})

test('a file mailbox is due at once, with its own work, and needs one mark', () => {
  expect([holds.addFile(id(1), 'f', 26, NOW), holds.addFile(id(1), 'f', 26, NOW)]).toEqual([true, false])
  expect(due(NOW)).toEqual([[hex(id(1)), hourAt(NOW + 90 * DAY), 6]])
  holds.failed(id(1), NOW)
  expect(due(NOW + HOUR)).toHaveLength(1)
  holds.sent(id(1), hourAt(NOW + 90 * DAY))
  expect(holds.is_empty).toBe(true)
  expect(() => holds.addFile(id(2), 'f', 31, NOW)).toThrow()
})

test('no mark leaves while invisible; one given up comes back later, however often the status is told', () => {
  holds.add(id(1), 'a', NOW)
  due(NOW + WEEK)
  holds.setInvisible(true, NOW + WEEK)
  expect([holds.maySend(id(1)), due(NOW + 2 * WEEK), holds.nextDue(), holds.addFile(id(2), 'f', 20, NOW)])
    .toEqual([false, [], -1, false])
  const back = NOW + 2 * WEEK
  holds.setInvisible(false, back)
  const moment = holds.nextDue()
  expect(moment).toBeGreaterThanOrEqual(back + HOUR)
  expect(moment).toBeLessThanOrEqual(back + WEEK)
  holds.setInvisible(false, moment + 1)
  expect(due(moment + 1)).toHaveLength(1)
})

test('after a restart a mark under way is due again, and many overdue ones do not leave together', () => {
  for (let i = 0; i < 40; i++) holds.add(id(i), 'a', NOW)
  const now = NOW + WEEK
  expect(due(now)).toHaveLength(40)
  const again = Mail2Holds.restore(holds.export())
  expect(again.len).toBe(40)
  again.sessionStart(now)
  for (let i = 0; i < 40; i++) again.add(id(i), 'a', now)
  expect(due(now, again).length).toBeLessThan(5)
  expect(due(now + HOUR / 2, again).length).toBeLessThan(40)
  expect(due(now + HOUR, again).length).toBeGreaterThan(0)
  expect(() => Mail2Holds.restore(new Uint8Array(9))).toThrow()
})

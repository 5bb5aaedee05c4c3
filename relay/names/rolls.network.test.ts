import { afterEach, expect, test } from 'vitest'
import { coreInit } from '../../src/core/index.ts'
import { sleep, waits } from '../../src/base/time.ts'
import { bookRowOf, digest, tableRow, weigh, writeBody } from '../../src/registry/index.ts'
import { encode } from '../../src/wire/index.ts'
import { book, bookRow, ENTRY, writeEntry, type Row } from '../../src/wire/names/index.ts'
import { NamesCaller, startNetwork } from './network.fixture.ts'
import { incomes, nextMembers, withRoll, type Change, type Members } from './rolls.ts'
import type { Rest } from './rest.ts'

const DAY = 86_400
const stationOf = (i: number, operator = `${i}`, reward = new Uint8Array(32)) => {
  const key = digest('key', Uint8Array.of(i)).fill(i, 0, 1)
  const place = bookRowOf({ key, host: `r${i}`, port: 1, keepMailDays: 30, reward })
  return { key, place, row: tableRow({ key, voteKey: digest('vote', key), operator }) }
}
const membersOf = (stations: readonly ReturnType<typeof stationOf>[]): Members =>
  ({ rows: weigh(stations.map(({ row }) => row)), book: encode(book, stations.map(({ place }) => place)) })
const join = (i: number, operator?: string): Change => {
  const { row, place } = stationOf(i, operator)
  return { kind: 'Set', row, place: encode(bookRow, place) }
}
const rollOf = ({ voteKey }: Row, week: number, ...changes: Change[]): Uint8Array =>
  writeEntry({ type: ENTRY.roll, body: writeBody(ENTRY.roll, { week, changes }), auth: Uint8Array.from([...voteKey, ...new Uint8Array(64)]) })
const told = (rolls: readonly [Row, number, ...Change[]][]): Rest['rolls'] =>
  rolls.reduce<Rest['rolls']>((all, [row, week, ...changes], i) => withRoll(all, rollOf(row, week, ...changes), i) ?? all, [])
const weights = ({ rows }: Members) => rows.map(({ key, weight }) => [key[0], weight])

await coreInit()
const seven = membersOf([1, 2, 3, 4, 5, 6, 7].map((i) => stationOf(i)))

test.each<[string, (i: number) => Change[], [number, number][]]>([
  ['as five of seven ask', (i) => (i < 5 ? [join(8)] : []), [[1, 1000], [2, 1000], [3, 1000], [4, 1000], [5, 1000], [6, 1000], [7, 1000], [8, 1000]]],
  ['not as four ask', (i) => (i < 4 ? [join(8)] : []), [[1, 1000], [2, 1000], [3, 1000], [4, 1000], [5, 1000], [6, 1000], [7, 1000]]],
  ['not as all ask in other words', (i) => [join(8, `operator ${i % 2}`)], [[1, 1000], [2, 1000], [3, 1000], [4, 1000], [5, 1000], [6, 1000], [7, 1000]]],
  ['with the weight of its operator shared', () => [join(0, '7'), { kind: 'Remove', key: stationOf(1).key }], [[0, 500], [2, 1000], [3, 1000], [4, 1000], [5, 1000], [6, 1000], [7, 500]]],
])('the table changes %s', (_case, changes, expected) => {
  const rolls = told(seven.rows.map((row, i) => [row, 5, ...changes(i)]))
  const next = nextMembers(seven, rolls, 5, 4)
  expect(weights(next)).toEqual(expected)
  expect(next.book.length > 0 && next.rows.length).toBe(expected.length)
})

test('relays that show the keys of others as their own take no weight from them', () => {
  // Four relays of the last operator, with the keys of the first four.
  const false4 = [11, 12, 13, 14].map((i, at) => ({ ...stationOf(i, 'liar'), row: { ...stationOf(i, 'liar').row, voteKey: seven.rows[at]!.voteKey } }))
  const members = membersOf([...false4, ...[1, 2, 3, 4, 5, 6, 7].map((i) => stationOf(i))])
  const rolls = told(members.rows.slice(4).map((row) => [row, 5, ...false4.map(({ key }): Change => ({ kind: 'Remove', key }))]))
  expect(weights(nextMembers(members, rolls, 5, 4))).toEqual(weights(seven))
})

test('who is silent for two weeks has no weight until it speaks again, and a sleeping network keeps its signers', () => {
  const away = (week: number, before: number, rolls: Rest['rolls'], members = seven) => nextMembers(members, rolls, week, before)
  const inFour = told(seven.rows.map((row) => [row, 4]))
  const inFive = seven.rows.slice(1).reduce((rolls, row) => withRoll(rolls, rollOf(row, 5), 8 * DAY)!, inFour)
  expect(weights(away(5, 4, inFive))[0]).toEqual([1, 1000])
  const inSix = seven.rows.slice(1).reduce((rolls, row) => withRoll(rolls, rollOf(row, 6), 16 * DAY)!, inFive)
  const without = away(6, 5, inSix)
  expect(weights(without)[0]).toEqual([1, 0])
  expect(weights(away(7, 6, without.rows.slice(1).reduce((rolls, row) => withRoll(rolls, rollOf(row, 7), 24 * DAY)!, inSix), without))[0]).toEqual([1, 0])
  const back = without.rows.reduce((rolls, row) => withRoll(rolls, rollOf(row, 7), 24 * DAY)!, inSix)
  expect(weights(away(7, 6, back, without))[0]).toEqual([1, 1000])
  // Nobody spoke for weeks.
  expect(weights(away(12, 8, inSix))).toEqual(weights(seven))
})

test('a signer speaks once a day, and at once under a new table', () => {
  const [row] = seven.rows as [Row]
  const first = withRoll([], rollOf(row, 5), DAY)!
  expect(withRoll(first, rollOf(row, 5, join(8)), DAY + 3600)).toBeUndefined()
  expect(withRoll(first, rollOf(row, 5, join(8)), 2 * DAY)).toHaveLength(1)
  expect(withRoll(first, rollOf(row, 6), DAY + 3600)).toMatchObject([{ week: 6 }])
})

test('income goes in equal parts to operators who spoke and named an address', () => {
  const address = (i: number) => new Uint8Array(32).fill(i, 31)
  const members = membersOf([stationOf(1, 'a'), stationOf(2, 'a', address(2)), stationOf(3, 'a', address(3)), stationOf(4, 'b', address(4)), stationOf(5, 'c', address(5)), stationOf(6, 'd')])
  const rolls = told(members.rows.filter((_, i) => i !== 4).map((row) => [row, 5]))
  expect(incomes(101, members, rolls, 5)).toEqual([{ v: 50, address: address(2) }, { v: 50, address: address(4) }])
})

const SPEED = 20
afterEach(() => {
  waits.scale = 1
})

test('a relay that all others name in their files signs from the next week on', { tags: 'long' }, async () => {
  waits.scale = 1 / SPEED
  const network = await startNetwork(5, SPEED, [], 4)
  const anna = await NamesCaller.connect(network, 1)
  const until = async (isSo: () => boolean) => {
    while (!isSo()) {
      await anna.head().catch(() => anna.nextWeek())
      await sleep(100)
    }
  }
  await until(() => anna.trust.pin.height > 0)
  const { week } = anna.trust
  expect(anna.trust.rows).toHaveLength(4)
  // Within an hour all have said what they want, and some lines later it stands in the state.
  network.leap(3600)
  const { height } = anna.trust.pin
  await until(() => anna.trust.pin.height > height + 124)
  network.leap(7 * DAY - 3600)
  await until(() => anna.trust.week > week && anna.trust.pin.week > week)
  expect(anna.trust.rows.map(({ weight }) => weight)).toEqual([1000, 1000, 1000, 1000, 1000])
  anna.close()
  await network.stop()
})

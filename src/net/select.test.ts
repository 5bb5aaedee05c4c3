import { describe, expect, test } from 'vitest'
import { relayMedian, relayOrder, relaySelect, type RelayRankRow } from './select.ts'

const row = (url: string, est: number, more: Partial<RelayRankRow> = {}): RelayRankRow =>
  ({ url, est, n: 3, good: false, up: true, caps: 0, op: url, need: false, ...more })

test.each([[[], Infinity], [[5], 5], [[9, 1], 1], [[9, 1, 5], 5]])('the median of %j is %d', (samples, median) => {
  expect(relayMedian(samples)).toBe(median)
})

test('last run\'s good relays are dialled first, then the quickest, then in the order given', () => {
  const rows = [row('x', Infinity), row('slow', 200), row('y', Infinity), row('quick', 50), row('good', 900, { good: true })]
  expect(relayOrder(rows).map(({ url }) => url)).toEqual(['good', 'quick', 'slow', 'x', 'y'])
})

describe('a slow relay is cut only when others carry what it carries', () => {
  const slow = row('slow', 900, { good: true })
  const cases: [string, RelayRankRow[], string[]][] = [
    ['two quick ones of different operators', [slow, row('a', 50), row('b', 60)], ['slow']],
    ['two quick ones of one operator', [slow, row('a', 50, { op: 'o' }), row('b', 60, { op: 'o' })], []],
    ['one of the two is down', [slow, row('a', 50), row('b', 60, { up: false })], []],
    ['it was measured once', [{ ...slow, n: 1 }, row('a', 50), row('b', 60)], []],
    ['it alone serves names', [{ ...slow, caps: 2 }, row('a', 50, { caps: 1 }), row('b', 60)], []],
    ['it is needed now', [{ ...slow, need: true }, row('a', 50), row('b', 60)], []],
    ['all are slow', [slow, row('a', 800), row('b', 700)], []],
  ]
  test.each(cases)('%s', (_case, rows, cut) => {
    const selected = relaySelect(rows, 2, false, new Set())
    expect(selected.cut).toEqual(cut)
    expect(selected.active.includes('slow')).toBe(cut.length === 0)
  })

  test('and comes back only when it is clearly quick again', () => {
    const marks = new Set<string>()
    const cutAt = (est: number) => relaySelect([row('slow', est), row('a', 50), row('b', 60)], 3, false, marks).cut.length > 0
    expect([290, 310, 290, 251, 249, 299].map(cutAt)).toEqual([false, true, true, true, false, false])
  })

  test('on a mobile line the best one is the measure', () => {
    const rows = [row('a', 400), row('b', 450), row('c', 690), row('d', 710)]
    expect(relaySelect(rows, 9, true, new Set()).cut).toEqual(['d'])
  })
})

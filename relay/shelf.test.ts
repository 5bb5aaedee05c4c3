import { expect, test } from 'vitest'
import { hex } from '../src/base/bytes.ts'
import { Shelf, type Handle } from './shelf.ts'

/** Small numbers from a seed, so that a failing run can be repeated. */
function dice(seed: number) {
  return (below: number) => {
    seed = (Math.imul(seed, 1103515245) + 12345) >>> 0
    return (seed >>> 8) % below
  }
}
const id = (n: number) => Uint8Array.from({ length: 16 }, (_, i) => (n * 2654435761 * (i + 1)) >>> 13)

test('agrees with a plain list through thousands of additions and removals', () => {
  const roll = dice(7)
  const shelf = new Shelf(99)
  const plain = new Map<Handle, { box: number; id: number; day: number }>()
  for (let step = 0; step < 6_000; step++) {
    const [oldest] = plain.keys()
    if (roll(5) < 2 && oldest !== undefined) {
      expect(shelf.remove(oldest)).toBe(true)
      expect(shelf.remove(oldest)).toBe(false)
      plain.delete(oldest)
      continue
    }
    const one = { box: roll(150), id: step, day: roll(20) }
    plain.set(shelf.add(id(one.box), id(one.id), id(step % 9), { day: one.day, until: one.day + 30, size: 100 }), one)
  }
  expect(shelf.count).toBe(plain.size)
  for (let box = 0; box < 150; box++) {
    const expected = [...plain].filter(([, one]) => one.box === box)
      .sort(([, a], [, b]) => a.day - b.day || (hex(id(a.id)) < hex(id(b.id)) ? -1 : 1))
    expect(shelf.of(id(box))).toEqual(expected.map(([handle]) => handle))
    const marked = expected.filter(([, one]) => one.id % 9 === 4 || one.id % 9 === 7)
    expect(shelf.marked(id(box), [id(4), id(7)])).toEqual(marked.map(([handle]) => handle))
  }
  const [[handle, one]] = plain as unknown as [[Handle, { box: number; id: number; day: number }]]
  expect([shelf.boxOf(handle), shelf.idOf(handle)]).toEqual([id(one.box), id(one.id)])
  expect(shelf.find(id(one.box), id(one.id))).toBe(handle)
  expect([...shelf.outdated(40)].length).toBe([...plain.values()].filter(({ day }) => day + 30 <= 40).length)
})

test('a handle never reaches the next envelope in the same place', () => {
  const shelf = new Shelf(1)
  const label = { day: 1, until: 31, size: 5 }
  const gone = shelf.add(id(1), id(2), id(0), label)
  shelf.remove(gone)
  const next = shelf.add(id(1), id(3), id(0), label)
  shelf.markServed(gone, 77)
  expect([shelf.has(gone), shelf.has(next), shelf.served(next)]).toEqual([false, true, 0])
})

test('stays fast when an outsider makes up boxes that look alike', () => {
  const shelf = new Shelf(12_345)
  const label = { day: 1, until: 31, size: 5 }
  // Boxes that agree in their first half, as boxes do whose ids somebody makes up.
  const made = (n: number) => Uint8Array.from({ length: 16 }, (_, i) => (i < 12 ? 7 : Math.imul(n, 2654435761) >> (8 * (i - 12))))
  const since = performance.now()
  for (let n = 0; n < 60_000; n++) shelf.add(made(n), id(n), id(0), label)
  // In one chain this takes ten seconds, spread over all of them a twentieth of one.
  expect(performance.now() - since).toBeLessThan(3000)
})

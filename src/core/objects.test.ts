/*
 * Checks the two kinds of objects that the core hands out, results made from fields and kept
 * objects with methods, from creation through a repeated `free` to use afterwards. The live count
 * is shared by the whole module, so a test that left an object unfreed would upset the exact
 * counts in the next.
 */
import { expect, test } from 'vitest'
import { LABELS } from './labels.ts'
import { CoreObject, liveObjects, result, type CoreResult } from './objects.ts'

interface Pair extends CoreResult {
  readonly secret: Uint8Array
  readonly number: number
}

test('a result gives equal, independent copies, and wipes what it holds when it is freed', () => {
  const secret = Uint8Array.of(1, 2, 3)
  const pair = result<Pair>('Pair', { secret, number: 7 })
  const first = pair.secret
  first[0] = 9
  expect([pair.secret, pair.number]).toEqual([Uint8Array.of(1, 2, 3), 7])
  expect(liveObjects()).toEqual({ Pair: 1 })

  pair.free()
  pair.free()
  expect(liveObjects()).toEqual({})
  // The result took over this very array, not a copy, which is why the wiping shows here.
  expect(secret).toEqual(new Uint8Array(3))
  expect(() => pair.secret).toThrow('Pair: read after free')
})

test('a kept object fails after free instead of working on what is gone', () => {
  class Counter extends CoreObject {
    released = 0
    constructor() { super('Counter') }
    use() { this.alive() }
    protected release() { this.released++ }
  }
  const counter = new Counter()
  expect(liveObjects()).toEqual({ Counter: 1 })
  counter.use()
  counter.free()
  counter.free()
  expect([counter.released, liveObjects()]).toEqual([1, {}])
  expect(() => counter.use()).toThrow('used after free')
})

test('no label is the beginning of another', () => {
  const texts = Object.values(LABELS).map((label) => new TextDecoder().decode(label))
  // Two equal labels are caught too, since each begins with the other.
  expect(texts.filter((text, i) => texts.some((other, j) => i !== j && other.startsWith(text)))).toEqual([])
})

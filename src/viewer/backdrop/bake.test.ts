import { expect, it } from 'vitest'
import { bake, meanLight, vambDims, veilOf } from './bake.ts'

it('takes about as many points of every shape', () => {
  const shapes: [number, number][] = [[4, 3], [1, 1], [16, 9], [4, 1], [9, 20], [100, 1], [1, 32767]]
  expect(shapes.map(([w, h]) => vambDims(w, h))).toEqual([[32, 24], [28, 28], [37, 21], [48, 12], [18, 41], [48, 1], [1, 48]])
})

const filled = (points: number, ...rgba: number[]) => Uint8ClampedArray.from({ length: points * 4 }, (_, at) => rgba[at % 4]!)

it('leaves dim charcoal of a white picture, raises the colours of a dark one, and keeps what is transparent', () => {
  const white = filled(9, 255, 255, 255, 255)
  expect([Math.round(meanLight(white)), veilOf(1), veilOf(0.2)]).toEqual([1, 0.45, 0.5])
  expect([...bake(white, 3, 3).slice(0, 4)]).toEqual([59, 59, 59, 255])
  const [r, g, b] = bake(filled(9, 60, 20, 20, 255), 3, 3)
  expect([r! > 30, g! < 10, b! < 10]).toEqual([true, true, true])

  const edge = filled(9, 0, 0, 0, 0)
  edge.set([200, 0, 0, 255], 0)
  const baked = bake(edge, 3, 3)
  // Its corner counts most at the corner itself; two points away nothing of it is left.
  expect([baked[3], baked[4 * 4 + 3], baked[8 * 4 + 3]]).toEqual([143, 16, 0])
})

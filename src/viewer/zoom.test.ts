/*
 * Checks the arithmetic of zooming without a page: the limits, the fixed point under the pointer,
 * and how far a picture may be moved.
 */
import { expect, it } from 'vitest'
import { _lbClampZoom, withinEdges, zoomAbout, ZOOM_STEP } from './zoom.ts'

const REST = { zoom: 1, tx: 0, ty: 0 }

it('zooms in steps up to six times, and keeps the point under the pointer where it is', () => {
  let zoom = 1
  // Twenty steps of 0.25 lead from 1 to 6; the twenty-first must change nothing.
  for (let press = 0; press < 21; press++) zoom = _lbClampZoom(zoom + ZOOM_STEP)
  expect(zoom).toBe(6)
  const [x, y] = [120, -40]
  const once = zoomAbout(REST, 2.5, x, y)
  const twice = zoomAbout(once, 4, x, y)
  // What part of the picture lies there: its own distance from its middle.
  const under = ({ zoom: z, tx, ty }: typeof REST) => [(x - tx) / z, (y - ty) / z].map((part) => Math.round(part * 1000) / 1000)
  expect([under(once), under(twice)]).toEqual([[x, y], [x, y]])
  // 1.002 is rounded to 1, and that drops the offsets as well.
  expect(zoomAbout(twice, 1.002, x, y)).toEqual(REST)
})

it('moves an enlarged picture until its edge meets where it stood, and one of its own size not at all', () => {
  // At zoom 2 a width of 400 overhangs by 400 × (2 - 1) / 2 = 200 on each side, a height of 300 by
  // 150.
  expect(withinEdges({ zoom: 2, tx: 900, ty: -900 }, 400, 300)).toEqual({ zoom: 2, tx: 200, ty: -150 })
  expect(withinEdges({ zoom: 1, tx: 9, ty: 9 }, 400, 300)).toEqual(REST)
})

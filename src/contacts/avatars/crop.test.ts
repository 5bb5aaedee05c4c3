/*
 * Exercises the crop arithmetic without a page, on a 300-pixel stage, reading results back through
 * cropSquare in photo pixels.
 */
import { expect, test } from 'vitest'
import { avcMoveZoom, avcPan, avcZoomAt, cropSquare, newCrop, type Crop } from './crop.ts'

/**
 * While S is 0, pans and zooms return early. At 300, one stage pixel covers ten photo pixels at
 * zoom 1.
 */
const open = (iw: number, ih: number): Crop => Object.assign(newCrop(iw, ih), { S: 300 })

test('a photo opens with its middle, as large as it can be', () => {
  expect(cropSquare(open(4000, 3000))).toEqual({ x: 500, y: 0, side: 3000 })
  expect(cropSquare(open(3000, 4000))).toEqual({ x: 0, y: 500, side: 3000 })
})

test('nobody drags or pinches the square out of the photo', () => {
  const crop = open(4000, 3000)
  avcPan(crop, 10_000, 10_000)
  expect(cropSquare(crop)).toEqual({ x: 0, y: 0, side: 3000 })
  avcPan(crop, -10_000, -10_000)
  expect(cropSquare(crop)).toEqual({ x: 1000, y: 0, side: 3000 })
  // 99 is cut to AVC_ZMAX, so the side becomes 3000 / 4 = 750.
  avcZoomAt(crop, { x: 300, y: 300 }, 99)
  expect(cropSquare(crop)).toEqual({ x: 3250, y: 2250, side: 750 })
  avcZoomAt(crop, { x: 0, y: 0 }, 0.1)
  expect(cropSquare(crop)).toEqual({ x: 1000, y: 0, side: 3000 })
})

test('what two fingers hold stays under their middle while they spread and move', () => {
  const crop = open(4000, 3000)
  const under = (x: number): number => cropSquare(crop).x + (x / 300) * cropSquare(crop).side
  const held = under(100)
  // Photo x 1500 is held: the square now starts at 850, and 850 + 130 / 300 * 1500 = 1500.
  avcMoveZoom(crop, { x: 100, y: 150 }, { x: 130, y: 150 }, 2)
  expect(under(130)).toBeCloseTo(held)
})

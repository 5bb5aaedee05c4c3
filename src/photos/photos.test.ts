import { describe, expect, it, test } from 'vitest'
import { peAffine } from './edits/geometry.ts'
import type { Rect } from './edits/photo.ts'
import { moveFrame, peCropHit, pullFrame } from './editor/crop.ts'
import { isPhoto } from './kind.ts'

const JPEG = '\xff\xd8\xff\xe0 and so on and on'
const bytes = (text: string): Uint8Array<ArrayBuffer> => Uint8Array.from(text, (letter) => letter.charCodeAt(0))

test.each([
  ['a photo', 'x', 'image/jpeg', '', true],
  ['a photo by its name alone', 'IMG_1.HEIC', 'application/octet-stream', '', true],
  ['a photo without name and type, as some phones give it', '1000012', '', JPEG, true],
  ['a drawing in markup', 'x.svg', 'image/svg+xml', '', false],
  ['a document', 'plans.pdf', 'application/pdf', JPEG, false],
  ['a file without name and type', '1000013', '', 'nothing that anybody knows', false],
])('%s', async (_, name, type, content, expected) => {
  expect(await isPhoto(new File([bytes(content)], name, { type }))).toBe(expected)
})

describe('the frame', () => {
  const photo = { w: 400, h: 200 }
  const frame: Rect = { x: 100, y: 50, w: 200, h: 100 }

  it('is held where a finger sees it, whichever way the photo is turned', () => {
    const upright = peAffine({ x: 0, y: 0, ...photo }, 0, 1, 200, 100)
    expect(peCropHit(frame, 102, 52, upright, 1)).toEqual({ kind: 'cropHandle', cx: 0, cy: 0 })
    expect(peCropHit(frame, 200, 48, upright, 1)).toEqual({ kind: 'cropHandle', cy: 0 })
    expect(peCropHit(frame, 200, 100, upright, 1)).toEqual({ kind: 'cropMove' })
    expect(peCropHit(frame, 20, 100, upright, 1)).toBeUndefined()
    // Turned clockwise, its left side lies on top.
    const turned = peAffine({ x: 0, y: 0, ...photo }, 90, 1, 100, 200)
    expect(peCropHit(frame, 100, 100, turned, 1)).toEqual({ kind: 'cropHandle', cx: 0 })
  })

  it('stays within the photo, and large enough to press', () => {
    expect(moveFrame(photo, frame, 900, -900)).toEqual({ ...frame, x: 200, y: 0 })
    expect(pullFrame(photo, frame, { cx: 1, cy: 1 }, 0, 0)).toEqual({ ...frame, w: 64, h: 64 })
    expect(pullFrame(photo, frame, { cx: 0 }, -50, 0)).toEqual({ x: 0, y: 50, w: 300, h: 100 })
  })
})

import { afterEach, expect, test, vi } from 'vitest'
import { avcEncode } from './avatar-encode.ts'

/** An engine with these formats, whose files weigh `bytesOf` bytes. */
function engine(formats: readonly string[], bytesOf: (side: number, quality: number) => number): string[] {
  const filled: string[] = []
  vi.stubGlobal('OffscreenCanvas', class {
    constructor(public width: number, public height: number) {}
    getContext = () => ({ drawImage() {}, fillRect: () => filled.push('white') })
    async convertToBlob({ type, quality }: { type: string; quality: number }) {
      const written = formats.includes(type) ? type : 'image/png'
      return new Blob([new Uint8Array(bytesOf(this.width, quality))], { type: written })
    }
  })
  return filled
}
afterEach(() => { vi.unstubAllGlobals() })

const photo = { width: 1000, height: 1000 } as ImageBitmap
const encode = (goesOn = () => true) => avcEncode(photo, { x: 0, y: 0, side: 1000 }, goesOn)

test.each<[string, string[], (side: number, quality: number) => number, unknown]>([
  ['a plain photo keeps its quality', ['image/webp'], () => 50_000, { mime: 'image/webp', w: 512 }],
  ['a detailed one loses quality first', ['image/webp'], (_side, quality) => quality * 300_000, { mime: 'image/webp', w: 512 }],
  ['then size', ['image/webp'], (side) => side * 400, { mime: 'image/webp', w: 384 }],
  ['what never fits is refused', ['image/webp', 'image/jpeg'], () => 153_601, undefined],
  ['an engine without WebP writes JPEG on white', ['image/jpeg'], () => 153_600, { mime: 'image/jpeg', w: 512 }],
  ['an engine that writes neither is of no use', [], () => 100, undefined],
])('%s', async (_case, formats, bytesOf, expected) => {
  const filled = engine(formats, bytesOf)
  const result = await encode()
  expect(result && { mime: result.mime, w: result.w }).toEqual(expected)
  expect(filled.length > 0).toBe(!formats.includes('image/webp'))
})

test('who closes the dialog gets nothing', async () => {
  engine(['image/webp'], () => 100)
  expect(await encode(() => false)).toBeUndefined()
})

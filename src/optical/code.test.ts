/*
 * Draws texts and byte frames as QR squares, turns the squares into pixels, and expects the reader
 * to give back what went in. No canvas or camera is involved: seen() joins the output of the
 * encoder to the input of the decoder. The limits of room are checked on the encoder alone.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { ensureQR, frameSquares, qrMode, qrSquares, type Level, type Squares } from './code.ts'
import { qrStretch, type Pixels } from './pixels.ts'
import { decodeQR, decodeQRBinary } from './read.ts'

// Without a loaded encoder qrSquares gives nothing and frameSquares raises, so the tests below
// depend on this.
beforeAll(async () => expect(await ensureQR()).toBe(true))

/** As a camera would see it, four pixels to a square. */
function seen(squares: Squares, dark = 0, light = 255): Pixels {
  const side = squares.length * 4
  const data = new Uint8ClampedArray(side * side * 4).fill(255)
  for (let at = 0; at < side * side; at++) {
    const isDark = squares[Math.floor(at / side / 4)]![Math.floor((at % side) / 4)]
    // Three of the four bytes of a pixel are written; the fourth, its opacity, keeps the 255 from
    // above.
    data.fill(isDark ? dark : light, at * 4, at * 4 + 3)
  }
  return { data, width: side, height: side }
}
const address = '29UTMFEEE7771MN7C6EQPBM6A25TBV3EE71BWPK5B7Z3V81ZH9W3XY1QN7NJV8GETEBY3UGB48ANQEAG573Q9AY054Z048EPK6A7M2R707JN18UU'

describe('a code', () => {
  it.each<[string, string]>([['an address', address], ['a link with small letters', `https://a.example/add#${address}`], ['any writing', 'Зелна 😀']])(
    'of %s reads back, also light on dark', (_case, text) => {
      const squares = qrSquares(text, ['H'])!
      expect([decodeQR(seen(squares)), decodeQR(seen(squares, 255, 0))]).toEqual([text, text])
    },
  )

  it('gives up strength for room, and room has an end', () => {
    const fits = (length: number, levels: Level[]): boolean => !!qrSquares('a'.repeat(length), levels)
    expect([fits(1273, ['H']), fits(1274, ['H']), fits(1274, ['H', 'M']), fits(2953, ['H', 'M', 'L']), fits(2954, ['H', 'M', 'L'])])
      .toEqual([true, false, true, true, false])
    // Five and a half bits a letter instead of eight.
    expect(qrSquares(address, ['H'])!.length).toBeLessThan(qrSquares(address.toLowerCase(), ['H'])!.length)
    expect(['', 'A1 $%*+-./:', 'A1a'].map(qrMode)).toEqual(['Byte', 'Alphanumeric', 'Byte'])
  })

  it('that is washed out reads once its greys are pulled apart; a flat picture stays flat', () => {
    const pale = qrStretch(seen(qrSquares(address, ['H'])!, 180, 200))
    expect([new Set(pale.data), decodeQR(pale)]).toEqual([new Set([0, 255]), address])
    const flat = { data: new Uint8ClampedArray(64).fill(90), width: 4, height: 4 }
    expect(new Set(qrStretch(flat).data)).toEqual(new Set([90]))
  })
})

it('the frames of a stream all have one size, and carry every byte', () => {
  const bytes = (length: number, step: number): Uint8Array => Uint8Array.from({ length }, (_, at) => at * step)
  // Values wrap at 256: 624 steps of one pass through every byte value at least twice, and steps
  // of 200 give 0, 200, 144.
  for (const frame of [bytes(624, 1), bytes(3, 200)]) {
    const squares = frameSquares(String.fromCharCode(...frame))
    // Version 20 has 17 + 4 × 20 = 97 squares a side, and a rim of 4 at both ends makes 105, for 3
    // bytes as for 624.
    expect([squares.length, decodeQRBinary(seen(squares))]).toEqual([105, frame])
  }
  expect(() => frameSquares('x'.repeat(667))).toThrow()
})

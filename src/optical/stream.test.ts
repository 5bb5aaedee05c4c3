import { expect, it } from 'vitest'
import { photograph } from './camera.fixture.ts'
import { ensureQR, frameSquares } from './code.ts'
import { sha256First8 } from './digest.ts'
import { Decoder } from './fountain/decoder.ts'
import { Encoder } from './fountain/encoder.ts'
import type { Pixels } from './pixels.ts'
import { decodeQRBinary } from './read.ts'

const SQUARE = 4

function shown(frame: Uint8Array): Pixels {
  const squares = frameSquares(String.fromCharCode(...frame))
  const side = squares.length * SQUARE
  const data = new Uint8ClampedArray(4 * side * side).fill(255)
  for (let at = 0; at < side * side; at++) {
    if (squares[Math.floor(at / side / SQUARE)]![Math.floor((at % side) / SQUARE)]) data.fill(0, 4 * at, 4 * at + 3)
  }
  return { data, width: side, height: side }
}

/** The screen changed while the camera read its lines. */
function torn(first: Pixels, next: Pixels): Pixels {
  const half = first.data.length / 2
  next.data.set(first.data.subarray(0, half))
  return next
}

it('a hand that trembles before another screen gets the payload whole, though every third code is lost or torn', async () => {
  await ensureQR()
  const payload = Uint8Array.from({ length: 2900 }, (_, at) => (at * at + (at >> 3)) & 0xff)
  const stream = new Encoder(payload, await sha256First8(payload))
  const reader = new Decoder()
  let looks = 0
  for (let frame = 0; !reader.done && frame < 60; frame++) {
    if (frame % 6 === 1) continue
    const screen = shown(stream.frame(frame))
    const seen = frame % 6 === 3 ? torn(screen, shown(stream.frame(frame + 1))) : screen
    const sway = Math.sin(frame)
    looks++
    reader.push(decodeQRBinary(photograph(seen, {
      width: 800, height: 600, fills: 0.85, x: 0.04 * sway, turn: 6 * sway, tilt: 10 * sway, blur: 0.6 + 0.4 * sway, noise: 10, shade: 0.4, seed: frame,
    })))
  }
  expect(Buffer.compare(reader.assemble() ?? new Uint8Array(), payload)).toBe(0)
  expect(looks).toBeLessThan(3 * stream.K)
})

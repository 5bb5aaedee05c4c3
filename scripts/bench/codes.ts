/** Codes that one screen shows and another device's camera reads: `npm run bench codes`. */
import { ensureQR, frameSquares } from '../../src/optical/code.ts'
import { sha256First8 } from '../../src/optical/digest.ts'
import { Decoder } from '../../src/optical/fountain/decoder.ts'
import { Encoder } from '../../src/optical/fountain/encoder.ts'
import { FRAME_MS } from '../../src/optical/pace.ts'
import { decodeQRBinary } from '../../src/optical/read.ts'
import { heading, median, ms, row } from './table.ts'

/**
 * Passes 20,000 bytes through a stream of codes without a camera: each frame becomes squares, is
 * painted as a picture and decoded, until the reader has the whole. Making and reading are timed
 * apart, and the painting between them counts for neither.
 */
const BYTES = 20_000
const SQUARE = 5

await ensureQR()
const payload = Uint8Array.from({ length: BYTES }, (_, at) => (at * at + (at >> 3)) & 0xff)
const stream = new Encoder(payload, await sha256First8(payload))
const reader = new Decoder()
const shown: number[] = []
const read: number[] = []
for (let at = 0; !reader.done; at++) {
  const from = performance.now()
  const squares = frameSquares(String.fromCharCode(...stream.frame(at)))
  shown.push(performance.now() - from)
  const width = squares.length * SQUARE
  const data = new Uint8ClampedArray(4 * width * width).fill(255)
  // Maps a pixel to its square. With 100 squares the width is 500, so pixel 3512 lies in row 7,
  // column 12, which is square row 1, column 2. Only three of the four bytes turn to 0, so the
  // picture stays opaque.
  for (let i = 0; i < width * width; i++) if (squares[Math.floor(i / width / SQUARE)]![Math.floor((i % width) / SQUARE)]) data.fill(0, 4 * i, 4 * i + 3)
  const seen = performance.now()
  reader.push(decodeQRBinary({ data, width, height: width }))
  read.push(performance.now() - seen)
}
heading(`A photo of ${BYTES / 1000} KB by codes on a screen`)
row('codes until it is whole', String(shown.length), `${stream.K} if each brought something new`)
row('to make one', ms(median(shown)), `one is shown every ${FRAME_MS} ms`)
row('to read one', ms(median(read)), `${FRAME_MS} ms until the next`)

/**
 * The picture that tells a displacement filter from where each point of a rim takes its colour: red to the side, green up or
 * down, the middle of the scale for "from here". The light bends inwards only, so nothing from outside the control shows.
 */
import type { Rim } from './shape.ts'

/** Steps of the depth profile for each px: a root for every point would cost more than the rest. */
const FINE = 64
const NEUTRAL = 0x80

/** How far a point at each depth looks inwards: all the way at the edge, not at all at the foot of the band. */
function profile(H: number, A: number): Float32Array {
  return Float32Array.from({ length: FINE * H + 1 }, (_, at) => {
    const u = 1 - at / (FINE * H)
    return A * (1 - Math.sqrt(Math.max(0, 1 - u * u)))
  })
}

const within = (value: number, low: number, high: number): number => Math.max(low, Math.min(value, high))

/** The pixels of a map, four bytes each. */
export function drawMap({ w, h, r, H, A }: Rim): Uint8ClampedArray<ArrayBuffer> {
  const pixels = new Uint8ClampedArray(w * h * 4)
  for (let at = 0; at < pixels.length; at++) pixels[at] = at % 4 === 3 ? 0xff : NEUTRAL
  const bend = profile(H, A)
  // A band wider than the corner is round goes around it; else it would crease on the diagonal.
  const re = Math.min(Math.max(1.5 * r, H), Math.floor(Math.min(w, h) / 2))
  const scale = 127.5 / A

  const point = (x: number, y: number): void => {
    const px = x + 0.5
    const py = y + 0.5
    const fromCorner = Math.hypot(px - within(px, r, w - r), py - within(py, r, h - r))
    const depth = fromCorner > 0.0001 ? r - fromCorner : Math.min(px, w - px, py, h - py)
    if (depth < 0 || depth >= H) return
    let nx = px - within(px, re, w - re)
    let ny = py - within(py, re, h - re)
    const length = Math.hypot(nx, ny)
    if (length > 0.0001) {
      nx /= length
      ny /= length
    } else {
      const edge = Math.min(px, w - px, py, h - py)
      ;[nx, ny] = edge === px ? [-1, 0] : edge === w - px ? [1, 0] : edge === py ? [0, -1] : [0, 1]
    }
    const shift = scale * bend[Math.floor(FINE * depth)]!
    const at = (y * w + x) * 4
    pixels[at] = Math.round(127.5 - shift * nx)
    pixels[at + 1] = Math.round(127.5 - shift * ny)
  }

  const side = Math.min(w, Math.ceil(Math.max(r, H)) + 1)
  for (let y = 0; y < h; y++) {
    const whole = y + 0.5 < H || y + 0.5 > h - H
    for (let x = 0; x < w; x++) {
      // Between the two sides lies the centre, which shows what is behind it.
      if (!whole && x === side) x = Math.max(x, w - side)
      point(x, y)
    }
  }
  return pixels
}

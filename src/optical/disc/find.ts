/** Where a disc code may be in a small grey picture: the solid dark spot with the ring around it that fits best. */
import { DISC_RADIUS, SYNC_RADIUS } from './draw.ts'
import { SECTORS } from './frame.ts'
import { binarizeRing, findTheta0, syncAnalog } from './rings.ts'

export interface GrayField {
  data: Uint8Array
  width: number
  height: number
}

/** How far from the darkest grey to the mean one. */
const DARK = 0.55
const CELLS_ACROSS = 240
const LEAST_CELLS = 12
const SQUARE = 0.7
const FILLED = 0.55
const CLEAR = { confidence: 8, margin: 6, score: 1500 }

interface Spot {
  x: number
  y: number
  radius: number
  score: number
}

function darkCells({ data, width, height }: GrayField, stride: number): { dark: Uint8Array; columns: number; rows: number } {
  // Glare lifts black, too.
  const darkest = data.slice().sort()[Math.floor(data.length / 50)]!
  const cut = darkest + DARK * (data.reduce((sum, grey) => sum + grey, 0) / data.length - darkest)
  const columns = Math.ceil(width / stride)
  const rows = Math.ceil(height / stride)
  const dark = new Uint8Array(columns * rows)
  for (let cell = 0; cell < dark.length; cell++) {
    const left = (cell % columns) * stride
    const top = Math.floor(cell / columns) * stride
    let [sum, count] = [0, 0]
    for (let y = top; y < Math.min(top + stride, height); y += 2) {
      for (let x = left; x < Math.min(left + stride, width); x += 2, count++) sum += data[y * width + x]!
    }
    dark[cell] = sum / count < cut ? 1 : 0
  }
  return { dark, columns, rows }
}

/** The largest is often the table. */
const SPOTS = 5

/** The largest dark spots that are about as wide as high, and full. */
function darkSpots(field: GrayField): Spot[] {
  const stride = Math.max(1, Math.floor(Math.min(field.width, field.height) / CELLS_ACROSS))
  const { dark, columns, rows } = darkCells(field, stride)
  const spots: Spot[] = []
  const open: number[] = []
  for (let first = 0; first < dark.length; first++) {
    if (!dark[first]) continue
    let [cells, sumX, sumY, left, right, top, bottom] = [0, 0, 0, columns, 0, rows, 0]
    const enter = (cell: number): void => {
      dark[cell] = 0
      open.push(cell)
    }
    enter(first)
    for (let cell = open.pop(); cell !== undefined; cell = open.pop()) {
      const x = cell % columns
      const y = Math.floor(cell / columns)
      cells++
      sumX += x
      sumY += y
      left = Math.min(left, x)
      right = Math.max(right, x)
      top = Math.min(top, y)
      bottom = Math.max(bottom, y)
      if (x > 0 && dark[cell - 1]) enter(cell - 1)
      if (x < columns - 1 && dark[cell + 1]) enter(cell + 1)
      if (y > 0 && dark[cell - columns]) enter(cell - columns)
      if (y < rows - 1 && dark[cell + columns]) enter(cell + columns)
    }
    const [short, long] = [right - left + 1, bottom - top + 1].sort((a, b) => a - b) as [number, number]
    const fill = cells / (short * long)
    if (cells < LEAST_CELLS || short / long <= SQUARE || fill <= FILLED) continue
    const score = (cells * fill * short) / long
    spots.push({ x: (sumX / cells + 0.5) * stride, y: (sumY / cells + 0.5) * stride, radius: (short / 2) * stride, score })
  }
  return spots.sort((a, b) => b.score - a.score).slice(0, SPOTS)
}

/** Three pixels for each sector: enough to tell how large the ring is. */
function ringMeans({ data, width, height }: GrayField, cx: number, cy: number, radius: number): Float64Array {
  const step = (2 * Math.PI) / SECTORS
  const within = (value: number, end: number): number => Math.min(end - 1, Math.max(0, Math.round(value)))
  return Float64Array.from({ length: SECTORS }, (_, sector) => {
    let sum = 0
    for (const tap of [-0.15, 0, 0.15]) {
      const angle = (sector + 0.5 + tap) * step
      sum += data[within(cy + radius * Math.sin(angle), height) * width + within(cx + radius * Math.cos(angle), width)]!
    }
    return sum / 3
  })
}

/** The ring around a spot, where there is one. */
function ringAround(field: GrayField, spot: Spot): { radius: number; fit: number } | undefined {
  const expected = (spot.radius * SYNC_RADIUS) / DISC_RADIUS
  const at = (radius: number): Float64Array => ringMeans(field, Math.round(spot.x), Math.round(spot.y), Math.round(radius))
  let best: { radius: number; fit: number } | undefined
  for (let radius = Math.max(16, 0.7 * expected); radius <= 1.35 * expected; radius += Math.max(2, 0.02 * expected)) {
    const fit = syncAnalog(at(radius)).score
    if (!best || fit > best.fit) best = { radius, fit }
  }
  if (!best) return undefined
  const { bits, conf } = binarizeRing(at(best.radius))
  const margin = conf >= CLEAR.confidence ? findTheta0(bits).margin : -Infinity
  return margin < CLEAR.margin && best.fit < CLEAR.score ? undefined : best
}

/** The centre of the code and the radius of its outer ring, in pixels of the field. A loose guess: reading decides. */
export function zcc1FindCode(gray: Uint8Array, w: number, h: number): { cx: number; cy: number; r: number; score: number } | null {
  const field = { data: gray, width: w, height: h }
  const found = darkSpots(field).flatMap((spot) => {
    const ring = ringAround(field, spot)
    return ring ? { cx: spot.x, cy: spot.y, r: ring.radius, score: spot.score * (1 + ring.fit / 1e6), fit: ring.fit } : []
  })
  if (!found.length) return null
  const { fit: _fit, ...best } = found.reduce((a, b) => (b.fit > a.fit ? b : a))
  return best
}

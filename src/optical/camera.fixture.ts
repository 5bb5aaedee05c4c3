/** A screen and a phone's camera in front of it, for codes that must be read from real pictures. */
import type { Canvas, Pixels } from './pixels.ts'

/** A canvas that only knows what codes are drawn with. It keeps one grey for each `grain` × `grain` pixels. */
export function screen(grain = 1): { canvas: Canvas; shown: () => Pixels } {
  let [side, grey] = [0, new Uint8Array(0)]
  let path: { x: number; y: number; radius?: number; from?: number; to?: number }[] = []
  const put = (x: number, y: number, value: number): void => {
    const [column, row] = [Math.floor(x / grain), Math.floor(y / grain)]
    if (column >= 0 && row >= 0 && column < side && row < side) grey[row * side + column] = value
  }
  const valueOf = (colour: string): number => {
    const digits = colour.length === 4 ? colour.replace(/[^#]/g, '$&$&') : colour
    const [r, g, b] = [1, 3, 5].map((at) => parseInt(digits.slice(at, at + 2), 16)) as [number, number, number]
    return Math.round(0.299 * r + 0.587 * g + 0.114 * b)
  }
  const band = (x: number, y: number, inner: number, outer: number, from: number, to: number, value: number): void => {
    for (let radius = inner; radius <= outer; radius += grain / 2) {
      const step = grain / 2 / Math.max(radius, 1)
      for (let angle = from; angle <= to; angle += step) put(x + radius * Math.cos(angle), y + radius * Math.sin(angle), value)
    }
  }
  const context = {
    fillStyle: '', strokeStyle: '', lineWidth: 1, lineCap: 'butt', font: '', textAlign: '', textBaseline: '',
    fillRect(x: number, y: number, w: number, h: number) {
      const value = valueOf(context.fillStyle)
      for (let row = y; row < y + h; row += grain) for (let column = x; column < x + w; column += grain) put(column, row, value)
    },
    beginPath() { path = [] },
    closePath() {},
    moveTo(x: number, y: number) { path.push({ x, y }) },
    lineTo(x: number, y: number) { path.push({ x, y }) },
    arc(x: number, y: number, radius: number, from: number, to: number) { path.push({ x, y, radius, from, to }) },
    stroke() {
      const value = valueOf(context.strokeStyle)
      const half = context.lineWidth / 2
      for (const { x, y, radius, from, to } of path as Required<(typeof path)[number]>[]) {
        band(x, y, radius - half, radius + half, from, to, value)
        if (context.lineCap !== 'round') continue
        for (const end of [from, to]) band(x + radius * Math.cos(end), y + radius * Math.sin(end), 0, half, 0, 2 * Math.PI, value)
      }
    },
    fill() {
      const value = valueOf(context.fillStyle)
      const [first] = path
      if (first?.radius) return band(first.x, first.y, 0, first.radius, 0, 2 * Math.PI, value)
      const [xs, ys] = [path.map(({ x }) => x), path.map(({ y }) => y)]
      for (let y = Math.min(...ys); y < Math.max(...ys); y += grain) {
        for (let x = Math.min(...xs); x < Math.max(...xs); x += grain) {
          const crossed = path.filter((a, at) => {
            const b = path[(at + 1) % path.length]!
            return a.y > y !== b.y > y && x < a.x + ((y - a.y) / (b.y - a.y)) * (b.x - a.x)
          })
          if (crossed.length % 2) put(x, y, value)
        }
      }
    },
    /** Letters as blocks with holes: about as much white, in the same place. */
    fillText(text: string, x: number, y: number, width: number) {
      const size = parseInt(context.font.split(' ')[1]!)
      const wide = width / text.length
      for (let letter = 0; letter < text.length; letter++) {
        const left = x - width / 2 + letter * wide
        context.fillRect(left, y - size / 2, wide * 0.25, size)
        context.fillRect(left, y - size / 2, wide * 0.8, size * 0.2)
      }
    },
  }
  const canvas = {
    height: 0,
    get width() { return side * grain },
    set width(pixels: number) {
      side = Math.ceil(pixels / grain)
      grey = new Uint8Array(side * side)
    },
    getContext: () => context,
  }
  return { canvas: canvas as unknown as Canvas, shown: () => colour(grey, side, side) }
}

function colour(grey: ArrayLike<number>, width: number, height: number): Pixels {
  const data = new Uint8ClampedArray(4 * width * height).fill(255)
  for (let at = 0; at < width * height; at++) data[4 * at] = data[4 * at + 1] = data[4 * at + 2] = grey[at]!
  return { data, width, height }
}

export interface Shot {
  width?: number
  height?: number
  /** How much of the picture's shorter side the screen fills. */
  fills?: number
  /** From the middle, in parts of the shorter side. */
  x?: number
  y?: number
  /** In degrees: around the line of sight, and away from it. */
  turn?: number
  tilt?: number
  /** How far the camera is, in sizes of the screen. Near by, what is tilted narrows. */
  away?: number
  /** In pixels. */
  blur?: number
  /** Greys up or down. */
  noise?: number
  /** How much darker one side of the screen is than the other, from 0 to 1. */
  shade?: number
  /** How much of the picture is the room's light on the glass, from 0 to 1. */
  glare?: number
  seed?: number
}

const DESK = 45

/** What the camera sees of the screen, on a dark desk. */
export function photograph(screen: Pixels, shot: Shot = {}): Pixels {
  const { width = 640, height = 480, fills = 0.9, x = 0, y = 0, turn = 0, tilt = 0, blur = 0, noise = 0, shade = 0, glare = 0, seed = 1 } = shot
  const short = Math.min(width, height)
  const [t, a] = [turn, tilt].map((degrees) => (degrees * Math.PI) / 180) as [number, number]
  const away = shot.away ?? 2
  const focus = short * fills * away
  // The screen's own axes as the camera sees them, and the one that points out of it.
  const right = [Math.cos(t) * Math.cos(a), Math.sin(t), -Math.cos(t) * Math.sin(a)] as const
  const down = [-Math.sin(t) * Math.cos(a), Math.cos(t), Math.sin(t) * Math.sin(a)] as const
  const out = [Math.sin(a), 0, Math.cos(a)] as const

  const seen = new Float32Array(width * height)
  for (let at = 0; at < seen.length; at++) {
    // Four looks a pixel: a camera's pixel is an area.
    for (let look = 0; look < 4; look++) {
      const px = ((at % width) + 0.25 + (look & 1) / 2 - width / 2 - x * short) / focus
      const py = (Math.floor(at / width) + 0.25 + (look >> 1) / 2 - height / 2 - y * short) / focus
      const reach = (away * out[2]) / (px * out[0] + py * out[1] + out[2])
      const u = reach * (px * right[0] + py * right[1] + right[2]) - away * right[2] + 0.5
      const v = reach * (px * down[0] + py * down[1] + down[2]) - away * down[2] + 0.5
      const inside = u >= 0 && v >= 0 && u < 1 && v < 1
      const pixel = 4 * (Math.floor(v * screen.height) * screen.width + Math.floor(u * screen.width))
      seen[at]! += (inside ? screen.data[pixel]! * (1 - shade * u) : DESK) / 4
    }
  }
  for (let pass = 0; pass < 2 && blur > 0; pass++) smear(seen, width, height, blur)
  let state = seed * 2654435761
  const chance = (): number => ((state = (Math.imul(state, 1664525) + 1013904223) >>> 0) / 2 ** 32) * 2 - 1
  return colour(seen.map((grey) => grey * (1 - glare) + 240 * glare + noise * (chance() + chance())), width, height)
}

/** Along rows, then along columns. `by` may be a part of a pixel. */
function smear(grey: Float32Array, width: number, height: number, by: number): void {
  for (const [step, limit] of [[1, width], [width, height]] as const) {
    const before = grey.slice()
    const reach = Math.ceil(by)
    for (let at = 0; at < grey.length; at++) {
      const place = step === 1 ? at % width : Math.floor(at / width)
      let [sum, weight] = [0, 0]
      for (let off = -reach; off <= reach; off++) {
        const share = Math.min(1, by - Math.abs(off) + 1)
        if (share <= 0 || place + off < 0 || place + off >= limit) continue
        sum += before[at + off * step]! * share
        weight += share
      }
      grey[at] = sum / weight
    }
  }
}

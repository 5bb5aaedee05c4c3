/** Exactly where the disc lies and how it is tilted: from the edge of its dark centre, then from the outer ring. */
import type { Pixels } from '../pixels.ts'
import { DISC_RADIUS, SYNC_RADIUS } from './draw.ts'
import { SECTORS } from './frame.ts'
import { sampleGray, sampleRing, sampleRingAffine, syncAnalog, type EllipseMap } from './rings.ts'

type Point = readonly [x: number, y: number]
interface Circle {
  x: number
  y: number
  radius: number
}

const RAYS = 64
/** From the darkest to the lightest grey along a ray: a shadow may lie over one half, and glare over all. */
const LIGHT = 0.4
/** So many dark pixels, then as many light ones: no stroke of the star, the word or a ring is as wide. */
const CLEAR_RUN = 12
const LOOK_AHEAD = 20
const LEAST_POINTS = 16

/** Where the dark centre ends, along rays from a point within it. */
export function discEdgeRays({ data, width, height }: Pixels, cx0: number, cy0: number, discRest: number): Point[] {
  const within = (value: number, end: number): number => Math.min(end - 1, Math.max(0, value))
  const points: Point[] = []
  for (let ray = 0; ray < RAYS; ray++) {
    const angle = (ray * 2 * Math.PI) / RAYS
    const at = (radius: number): Point => [cx0 + radius * Math.cos(angle), cy0 + radius * Math.sin(angle)]
    const greys = Array.from({ length: Math.floor(1.6 * discRest) + LOOK_AHEAD + 1 }, (_, radius) => {
      const [x, y] = at(radius)
      return sampleGray(data, width, height, within(x, width), within(y, height))
    })
    const [darkest, lightest] = [Math.min(...greys), Math.max(...greys)]
    const isLight = (radius: number): boolean => greys[radius]! >= darkest + LIGHT * (lightest - darkest)
    let dark = 0
    for (let radius = 0; radius <= 1.6 * discRest; radius++) {
      if (!isLight(radius)) {
        dark++
        continue
      }
      if (dark >= CLEAR_RUN) {
        let light = 0
        while (light <= LOOK_AHEAD && isLight(radius + light)) light++
        if (light >= CLEAR_RUN) {
          points.push(at(radius - 0.5))
          break
        }
      }
      dark = 0
    }
  }
  return points
}

const distance = ([x, y]: Point, cx: number, cy: number): number => Math.hypot(x - cx, y - cy)

function circleThrough([ax, ay]: Point, [bx, by]: Point, [cx, cy]: Point): Circle | undefined {
  const d = 2 * (ax * (by - cy) + bx * (cy - ay) + cx * (ay - by))
  if (Math.abs(d) < 1e-9) return undefined
  const [a, b, c] = [ax * ax + ay * ay, bx * bx + by * by, cx * cx + cy * cy]
  const x = (a * (by - cy) + b * (cy - ay) + c * (ay - by)) / d
  const y = (a * (cx - bx) + b * (ax - cx) + c * (bx - ax)) / d
  return { x, y, radius: Math.hypot(ax - x, ay - y) }
}

/** The circle that lies closest to all points, after Kåsa. */
function leastSquaresCircle(points: readonly Point[]): Circle | undefined {
  const sum = (term: (x: number, y: number) => number): number => points.reduce((total, [x, y]) => total + term(x, y), 0)
  const square = (x: number, y: number): number => x * x + y * y
  const [xx, xy, yy, sx, sy, n] = [sum((x) => x * x), sum((x, y) => x * y), sum((_, y) => y * y), sum((x) => x), sum((_, y) => y), points.length]
  const [p, q, s] = [-sum((x, y) => x * square(x, y)), -sum((x, y) => y * square(x, y)), -sum(square)]
  const det = (a: number[]): number =>
    a[0]! * (a[4]! * a[8]! - a[5]! * a[7]!) - a[1]! * (a[3]! * a[8]! - a[5]! * a[6]!) + a[2]! * (a[3]! * a[7]! - a[4]! * a[6]!)
  const whole = det([xx, xy, sx, xy, yy, sy, sx, sy, n])
  if (Math.abs(whole) < 1e-9) return undefined
  const u = det([p, xy, sx, q, yy, sy, s, sy, n]) / whole
  const v = det([xx, p, sx, xy, q, sy, sx, s, n]) / whole
  const w = det([xx, xy, p, xy, yy, q, sx, sy, s]) / whole
  return { x: -u / 2, y: -v / 2, radius: Math.sqrt(Math.max(0, (u * u + v * v) / 4 - w)) }
}

/** The same draws each time, so that one picture has one answer. Plain doubles on purpose: their rounding is part of it. */
function draws(): (below: number) => number {
  let state = 0xc1a0
  return (below) => {
    state = Math.floor(state * 1103515245 + 12345) % 2 ** 31
    return Math.min(below - 1, Math.floor((state / (2 ** 31 - 1)) * below))
  }
}

const TRIALS = 60
const CLOSE_PX = 2.5

function largestCircle(points: readonly Point[], { x, y, radius }: Circle): Point[] {
  const draw = draws()
  let best: Point[] = []
  for (let trial = 0; trial < TRIALS && best.length < 0.8 * points.length; trial++) {
    const [a, b, c] = [0, 1, 2].map(() => points[draw(points.length)]!) as [Point, Point, Point]
    const circle = circleThrough(a, b, c)
    if (!circle || circle.radius < 0.6 * radius || circle.radius > 1.5 * radius) continue
    if (distance([circle.x, circle.y], x, y) > 0.5 * radius) continue
    const close = points.filter((point) => Math.abs(distance(point, circle.x, circle.y) - circle.radius) <= CLOSE_PX)
    if (close.length > best.length) best = close
  }
  return best
}

/** The centre of the disc, though some rays ended elsewhere. */
export function zcc1FitDisc(image: Pixels, cx0: number, cy0: number, discRest: number): { cx: number; cy: number } | null {
  const points = discEdgeRays(image, cx0, cy0, discRest)
  if (points.length < LEAST_POINTS) return null
  const close = largestCircle(points, { x: cx0, y: cy0, radius: discRest })
  const circle = close.length >= LEAST_POINTS && leastSquaresCircle(close)
  if (!circle || distance([circle.x, circle.y], cx0, cy0) > 0.4 * discRest) return null
  if (circle.radius < 0.7 * discRest || circle.radius > 1.4 * discRest) return null
  return { cx: circle.x, cy: circle.y }
}

const discOf = (ringRadius: number): number => (ringRadius * DISC_RADIUS) / SYNC_RADIUS

/** Centre and radius of the outer ring, with `m`, how well it fits there. */
export function zcc1Refine(image: Pixels, cx0: number, cy0: number, r0: number): { cx: number; cy: number; r: number; m: number } {
  const { cx, cy } = zcc1FitDisc(image, cx0, cy0, discOf(r0)) ?? { cx: cx0, cy: cy0 }
  const fit = (r: number): number => syncAnalog(sampleRing(image, cx, cy, r, SECTORS)).score
  let best: { r: number; m: number } | undefined
  for (let r = Math.max(24, 0.8 * r0); r <= 1.25 * r0; r += Math.max(1, 0.005 * r0)) {
    const m = fit(r)
    if (!best || m > best.m) best = { r, m }
  }
  return { cx, cy, ...(best ?? { r: r0, m: fit(r0) }) }
}

// ── From the side ────────────────────────────────────────────────────────────────────────────────────────────────

/** The long axis of an ellipse, from its second moments; half the square of `A` is the largest of them along any line. */
export function ellipseAngle({ xx, xy, yy, A }: { xx: number; xy: number; yy: number; A: number }): number {
  if (Math.abs(xy) <= 1e-9) return xx >= yy ? 0 : Math.PI / 2
  return Math.atan2(xy, (A * A) / 2 - yy)
}

/** A tilt beyond about 70 degrees leaves nothing to read. */
const FLATTEST = 0.35

export function estimateDiscEllipse(image: Pixels, cx0: number, cy0: number, discRest: number): EllipseMap | null {
  const all = discEdgeRays(image, cx0, cy0, discRest)
  if (all.length < LEAST_POINTS) return null
  const away = (point: Point): number => distance(point, cx0, cy0)
  const median = all.map(away).sort((a, b) => a - b)[Math.floor(all.length / 2)]!
  const near = all.filter((point) => away(point) > 0.7 * median && away(point) < 1.4 * median)
  // A ray that ended at a letter would move the middle away from it: its opposite goes, too.
  const along = ([x, y]: Point): number => Math.round((Math.atan2(y - cy0, x - cx0) * RAYS) / (2 * Math.PI))
  const rays = new Set(near.map((point) => (along(point) + RAYS) % RAYS))
  const points = near.filter((point) => rays.has((along(point) + RAYS * 1.5) % RAYS))
  if (points.length < LEAST_POINTS) return null

  const mean = (term: (x: number, y: number) => number): number => points.reduce((sum, [x, y]) => sum + term(x, y), 0) / points.length
  const cx = mean((x) => x)
  const cy = mean((_, y) => y)
  if (distance([cx, cy], cx0, cy0) > 0.25 * discRest) return null
  const [xx, xy, yy] = [mean((x) => (x - cx) ** 2), mean((x, y) => (x - cx) * (y - cy)), mean((_, y) => (y - cy) ** 2)]
  const root = Math.sqrt((xx - yy) ** 2 + 4 * xy * xy)
  const [long, short] = [(xx + yy + root) / 2, (xx + yy - root) / 2]
  if (short <= 0) return null
  // Rays at equal angles meet the flat sides more often than the pointed ends: the moments say only half of the tilt.
  const A = Math.sqrt(((long + short) * long) / short)
  const B = Math.sqrt(((long + short) * short) / long)
  if (B / A < FLATTEST || A < 0.4 * discRest || A > 1.6 * discRest) return null
  return { cx, cy, angle: ellipseAngle({ xx, xy, yy, A: Math.sqrt(2 * long) }), sx: A / DISC_RADIUS, sy: B / DISC_RADIUS }
}

type Shape = Pick<EllipseMap, 'angle' | 'sx' | 'sy'>

const affineSyncScore = (image: Pixels, cx: number, cy: number, xf: Shape): number =>
  syncAnalog(sampleRingAffine(image, cx, cy, SYNC_RADIUS, SECTORS, 0, 0, xf)).score

const degrees = (value: number): number => (value * Math.PI) / 180
const SWEEP = Array.from({ length: 36 }, (_, at) => degrees(5 * at))
const STAGES: readonly [angle: number, scale: number][] = [[degrees(2), 0.04], [degrees(1), 0.02], [degrees(0.5), 0.01]]

/** The outer ring is larger than the disc and says more about the tilt. */
export function refineAffineSync(image: Pixels, cx: number, cy: number, { angle, sx, sy }: Shape): Shape {
  let best: Shape = { angle, sx, sy }
  let score = affineSyncScore(image, cx, cy, best)
  const tryShapes = (shapes: readonly Shape[]): boolean => {
    const before = score
    for (const shape of shapes) {
      if (shape.sx <= 0 || shape.sy <= 0) continue
      const found = affineSyncScore(image, cx, cy, shape)
      if (found > score) [best, score] = [shape, found]
    }
    return score > before
  }
  // All turns before any small step: from a wrong one, small steps lead nowhere.
  tryShapes(SWEEP.map((turn) => ({ angle: turn, sx, sy })))
  for (const [turn, scale] of STAGES) {
    const around = ({ angle, sx, sy }: Shape): Shape[] => [
      { angle: angle - turn, sx, sy }, { angle: angle + turn, sx, sy },
      { angle, sx: sx * (1 - scale), sy }, { angle, sx: sx * (1 + scale), sy },
      { angle, sx, sy: sy * (1 - scale) }, { angle, sx, sy: sy * (1 + scale) },
    ]
    while (tryShapes(around(best)));
  }
  return best
}

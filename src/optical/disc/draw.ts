/** The disc on a canvas: runs of equal bits as arcs around a dark centre. */
import type { Canvas } from '../pixels.ts'
import { DATA_RINGS, phaseForFrame, SECTORS } from './frame.ts'
import type { DiscFrame } from './encode.ts'

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

/** All sizes below are parts of a square of 1024. */
export const RENDER_SIZE = 2048
const SCALE = RENDER_SIZE / 1024
const MIDDLE = RENDER_SIZE / 2

export const DISC_RADIUS = 108
/** The gap between the disc and the first ring is how a camera knows where the disc ends. */
export const RADII: readonly number[] = [156, 196, 236, 276, 316]
export const SYNC_RADIUS = 356
const RING_WIDTH = 34
const SECTOR = (2 * Math.PI) / SECTORS
const GAP = 0.16 * SECTOR

const COL_BG = '#ffffff'
const COL_ONE = '#0d2236'
const COL_ZERO = '#e6ecf1'
const WHITE = '#ffffff'

export interface Run {
  from: number
  to: number
  len: number
  bit: number
}

/** The stretches of equal bits around a ring. One may pass the end and go on at the beginning. */
export function collectRuns(n: number, bitAt: (sector: number) => number): Run[] {
  const runs: Run[] = []
  for (let sector = 0; sector < n; sector++) {
    const bit = bitAt(sector)
    const last = runs.at(-1)
    if (last?.bit === bit) Object.assign(last, { to: sector, len: last.len + 1 })
    else runs.push({ from: sector, to: sector, len: 1, bit })
  }
  const [first] = runs
  if (runs.length > 1 && first!.bit === runs.at(-1)!.bit) {
    const last = runs.pop()!
    first!.from = last.from
    first!.len += last.len
  }
  return runs
}

interface Stroke {
  radius: number
  width: number
  colour: string
}

function drawArcSeg(context: Context, { radius, width, colour }: Stroke, from: number, to: number, cap: CanvasLineCap): void {
  context.strokeStyle = colour
  context.lineWidth = width
  context.lineCap = cap
  context.beginPath()
  context.arc(MIDDLE, MIDDLE, radius, from, to)
  context.stroke()
}

function drawRun(context: Context, run: Run, stroke: Stroke): void {
  const angle = run.len * SECTOR
  const start = run.from * SECTOR
  const cap = Math.asin(Math.min(1, stroke.width / 2 / stroke.radius))
  const inset = GAP / 2 + cap
  if (angle >= 2 * Math.PI - 1e-9) drawArcSeg(context, stroke, 0, 2 * Math.PI, 'butt')
  // Too short for round ends: its arc would be over before it begins.
  else if (angle <= 2 * inset) drawArcSeg(context, stroke, start + GAP / 2, start + angle - GAP / 2, 'butt')
  else drawArcSeg(context, stroke, start + inset, start + angle - inset, 'round')
}

function drawRing(context: Context, radius: number, bitAt: (sector: number) => number): void {
  for (const run of collectRuns(SECTORS, bitAt)) {
    drawRun(context, run, { radius: radius * SCALE, width: RING_WIDTH * SCALE, colour: run.bit ? COL_ONE : COL_ZERO })
  }
}

function sparkle4(context: Context, x: number, y: number, outer: number, inner: number): void {
  context.beginPath()
  for (let corner = 0; corner < 8; corner++) {
    const angle = (corner * Math.PI) / 4 - Math.PI / 2
    const reach = corner % 2 ? inner : outer
    context[corner ? 'lineTo' : 'moveTo'](x + Math.cos(angle) * reach, y + Math.sin(angle) * reach)
  }
  context.closePath()
  context.fill()
}

/** `phaseSector`: by how much this frame's data rings are turned. */
export function renderZcc1Frame(canvas: Canvas, dataBits: ArrayLike<number>, syncBits: ArrayLike<number>, phaseSector: number): Context {
  canvas.width = canvas.height = RENDER_SIZE
  const context = canvas.getContext('2d') as Context | null
  if (!context) throw new Error('ZCC1: no 2d context')
  context.fillStyle = COL_BG
  context.fillRect(0, 0, RENDER_SIZE, RENDER_SIZE)
  for (let ring = 0; ring < DATA_RINGS; ring++) {
    drawRing(context, RADII[ring]!, (sector) => dataBits[SECTORS * ring + ((sector - phaseSector + SECTORS) % SECTORS)]!)
  }
  drawRing(context, SYNC_RADIUS, (sector) => syncBits[sector]!)

  context.fillStyle = COL_ONE
  context.beginPath()
  context.arc(MIDDLE, MIDDLE, DISC_RADIUS * SCALE, 0, 2 * Math.PI)
  context.fill()
  context.fillStyle = WHITE
  sparkle4(context, MIDDLE, MIDDLE - 16 * SCALE, 40 * SCALE, 13 * SCALE)
  context.font = `600 ${30 * SCALE}px system-ui, sans-serif`
  context.textAlign = 'center'
  context.textBaseline = 'middle'
  // No wider: a camera needs the dark around the word to see where the disc ends.
  context.fillText('ZELNA', MIDDLE, MIDDLE + 56 * SCALE, 72 * SCALE)
  return context
}

const PERIOD_MS = 120

/** Shows the frames in turn until the function it returns is called. */
export function zcc1Animate(canvas: Canvas, frames: readonly Pick<DiscFrame, 'bits' | 'sync'>[], periodMs?: number): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let stopped = false
  const show = (at: number): void => {
    if (stopped) return
    const { bits, sync } = frames[at]!
    renderZcc1Frame(canvas, bits, sync, phaseForFrame(at))
    timer = setTimeout(show, periodMs || PERIOD_MS, (at + 1) % frames.length)
  }
  show(0)
  return () => {
    stopped = true
    clearTimeout(timer)
  }
}

/**
 * Time-lapse programs and older cameras write films of whole JPEG pictures, each with a place, a date and a maker of its own.
 * What such notes hold becomes zeros; the notes stay, so that every picture keeps its length.
 */
import { _sigAt, _vsU16 } from '../bytes.ts'
import { _VS_MAX_BOX, _vsNote, _vsZb, countNode, type StripPlan } from './plan.ts'
import { _vsFail } from './refusal.ts'

const SOI = 0xd8, EOI = 0xd9, SOS = 0xda, COM = 0xfe
/** By these players find the colours, and the halves of an interlaced picture. Of each so many bytes count. */
const KEPT: readonly [marker: number, at: number, name: string, bytes: number][] = [
  [0xe0, 0, 'JFIF\0', 14], [0xe0, 0, 'AVI1', 14], [0xe1, 4, 'mjpg', 40], [0xee, 0, 'Adobe', 12],
]

/** `ns`: pairs of start and size. */
export async function _vsJpegs(P: StripPlan, ns: readonly number[]): Promise<void> {
  for (let i = 0; i < ns.length; i += 2) {
    const [start, size] = [ns[i]!, ns[i + 1]!]
    if (size > _VS_MAX_BOX) _vsFail('element-too-big')
    const b = await P.rd.get(start, size)
    if (b.length < size) _vsFail('truncated')
    let at = 0
    // Interlaced, two lie behind each other.
    while (at + 2 <= size && b[at] === 0xff && b[at + 1] === SOI) at = picture(P, b, start, at + 2)
    if (!at) _vsFail('bad-jpeg')
    if (_vsZb(P, b, start, at, size - at)) _vsNote(P, 'JPEG/<after>')
  }
}

/** Gives where it ends. */
function picture(P: StripPlan, b: Uint8Array, A: number, from: number): number {
  let inScan = false
  for (let at = from; at + 2 <= b.length;) {
    if (inScan) {
      at = b.indexOf(0xff, at)
      if (at < 0) return b.length
    } else if (b[at] !== 0xff) return _vsFail('bad-jpeg')
    const marker = b[at + 1]!
    if (marker === 0xff) at++
    else if (marker === EOI) return at + 2
    else if (inScan && (marker === 0 || (marker >= 0xd0 && marker <= 0xd7))) at += 2
    else {
      countNode(P.nodes, 'too-many-nals')
      const length = at + 4 <= b.length ? _vsU16(b, at + 2) : 0
      const end = at + 2 + length
      if (marker < 0xc0 || length < 2 || end > b.length) return _vsFail('bad-jpeg')
      if (marker === COM || (marker >= 0xe0 && marker <= 0xef)) note(P, b, A, marker, at + 4, end)
      inScan ||= marker === SOS
      at = end
    }
  }
  return b.length
}

function note(P: StripPlan, b: Uint8Array, A: number, marker: number, start: number, end: number): void {
  const known = KEPT.find(([of, at, name]) => of === marker && start + at + name.length <= end && _sigAt(b, start + at, name))
  const from = Math.min(end, start + (known?.[3] ?? 0))
  if (_vsZb(P, b, A, from, end - from)) _vsNote(P, 'JPEG/notes')
}

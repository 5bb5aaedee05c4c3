/**
 * H.264 and H.265 carry messages of the camera inside the pictures, again and again: date, place, maker. Each becomes a
 * filler of its own length, which every decoder skips; pictures and parameter sets are never touched.
 */
import { _vsU16 } from '../bytes.ts'
import { _vsKids } from './boxes.ts'
import { _vsJpegs } from './jpegs.ts'
import { _VS_MAX_BOX, _VS_MAX_MOOV, _vsNote, _vsW, _vsWb, countNode, type Patches, type StripPlan } from './plan.ts'
import { isZeroRange } from './reader.ts'
import { _vsFail } from './refusal.ts'

export type UnitKind = 'avc' | 'hevc'

/** How a track's samples split into units: the bytes that hold each length, or 0 for start codes between them. Photos have none. */
export interface NalLayout {
  kind: UnitKind | 'jpeg'
  ls: number
}

const headerLength = (kind: UnitKind): number => (kind === 'avc' ? 1 : 2)
const isMessage = (kind: UnitKind, first: number): boolean => {
  const type = kind === 'avc' ? first & 31 : (first >> 1) & 63
  return kind === 'avc' ? type === 6 : type === 39 || type === 40
}

/** The layout from the boxes inside a sample description. */
export function _vsNalCfg(TP: Patches, b: Uint8Array, A: number, o0: number, o1: number, kind: UnitKind): NalLayout {
  let ls = 0
  for (const k of _vsKids(TP.nodes, b, o0, o1, 7)) {
    const start = k.i + k.hd
    const end = k.i + k.sz
    if (k.t === (kind === 'avc' ? 'avcC' : 'hvcC')) ls ||= _vsNalRec(TP, b, A, start, end, kind)
    else if (kind === 'hevc' && k.t === 'hvcE') _vsNalRec(TP, b, A, start, end, kind)
    else if (kind === 'hevc' && k.t === 'lhvC') {
      if (end - start < 6) _vsFail('bad-lhvC')
      _vsNalArrays(TP, b, A, start + 6, end, b[start + 5]!)
    }
  }
  return ls ? { kind, ls } : _vsFail(kind === 'avc' ? 'no-avcC' : 'no-hvcC')
}

/** The bytes that hold each unit's length, from a decoder configuration; the messages in it go. */
export function _vsNalRec(TP: Patches, b: Uint8Array, A: number, o: number, end: number, kind: UnitKind): number {
  if (end - o < (kind === 'avc' ? 5 : 23)) _vsFail(kind === 'avc' ? 'bad-avcC' : 'bad-hvcC')
  if (kind === 'avc') return (b[o + 4]! & 3) + 1
  _vsNalArrays(TP, b, A, o + 23, end, b[o + 22]!)
  return (b[o + 21]! & 3) + 1
}

function _vsNalArrays(TP: Patches, b: Uint8Array, A: number, o: number, end: number, n: number): void {
  let at = o
  const take = (length: number): number => {
    if (at + length > end) _vsFail('bad-hvcC')
    at += length
    return at - length
  }
  for (let array = 0; array < n; array++) {
    const units = _vsU16(b, take(3) + 1)
    for (let unit = 0; unit < units; unit++) {
      const length = _vsU16(b, take(2))
      const start = take(length)
      if (length > 2 && isMessage('hevc', b[start]!) && _vsWb(TP, b, A, start + 2, _vsFiller(length - 2))) _vsNote(TP, 'hvcC/SEI')
    }
  }
}

/** `M` bytes behind a unit's header that say nothing: a message of type 3, and the mark of the end. No start code can hide in them. */
export function _vsFiller(M: number): Uint8Array {
  const filler = new Uint8Array(M).fill(0xff)
  filler[M - 1] = 0x80
  // A message of S bytes takes S, its type, and its length written as one byte for each full 255 and one for the rest.
  let at = 0
  let room = M - 3
  if (room % 256 === 255) {
    // No length fits: an empty message first.
    filler.set([3, 0])
    at = 2
    room -= 2
  }
  if (room < 0) return filler
  filler[at] = 3
  filler[at + 1 + Math.floor(room / 256)] = room % 256
  return filler
}

/**
 * Where a decoder may begin although no picture stands alone: without it nobody can wind such a film. It is a few bits long and
 * names nobody, as long as nothing else rides along.
 */
const LONGEST_ENTRY = 8
const isEntryPoint = (message: Uint8Array): boolean =>
  message[0] === 6 && message[1]! <= LONGEST_ENTRY && message.length === message[1]! + 3 && message.at(-1) === 0x80

/** Walks the units of every sample: pairs of start and size. */
export async function _vsNals(P: StripPlan, { kind, ls }: NalLayout, ns: readonly number[]): Promise<void> {
  if (kind === 'jpeg') return _vsJpegs(P, ns)
  const header = headerLength(kind)
  for (let i = 0; i < ns.length; i += 2) {
    const end = ns[i]! + ns[i + 1]!
    for (let p = ns[i]!; p < end;) {
      countNode(P.nodes, 'too-many-nals')
      const head = await P.rd.at(p, ls + header)
      let length = 0
      for (let at = 0; at < ls; at++) length = length * 256 + head[at]!
      const start = p + ls
      if (!(length <= end - start)) {
        // Not one more unit. Zeros are padding; anything else could hold a message that no walk finds.
        if (!(await isZeroRange(P.rd, p, end))) _vsFail('bad-nal')
        break
      }
      if (length > header && isMessage(kind, head[ls]!)) await silence(P, start + header, length - header)
      p = start + length
    }
  }
}

/** Walks one frame whose units stand between start codes. */
export async function _vsAnnexB(P: StripPlan, kind: UnitKind, fs: number, end: number): Promise<void> {
  if (end <= fs) return
  // They can be found in a loaded frame only, and no camera makes one as large.
  if (end - fs > _VS_MAX_MOOV) _vsFail('element-too-big')
  const frame = await P.rd.at(fs, end - fs)
  if (frame.length < end - fs) _vsFail('truncated')
  const header = headerLength(kind)
  let code = startCode(frame, 0)
  if (code < 0 || frame.subarray(0, code).some((byte) => byte !== 0)) _vsFail('bad-nal')
  while (code >= 0) {
    countNode(P.nodes, 'too-many-nals')
    const start = code + 3
    code = startCode(frame, start)
    let stop = code < 0 ? frame.length : code
    while (stop > start && frame[stop - 1] === 0) stop--
    const length = stop - start - header
    if (length <= 0 || !isMessage(kind, frame[start]!) || isEntryPoint(frame.subarray(start + header, stop))) continue
    if (_vsWb(P, frame, fs, start + header, _vsFiller(length))) _vsNote(P, 'SEI')
  }
}

function startCode(frame: Uint8Array, from: number): number {
  for (let at = frame.indexOf(1, from + 2); at >= 0; at = frame.indexOf(1, at + 1)) {
    if (frame[at - 1] === 0 && frame[at - 2] === 0) return at - 2
  }
  return -1
}

async function silence(P: StripPlan, o: number, n: number): Promise<void> {
  // Real ones are small. One that swallowed the file would have to be loaded with it.
  if (n > _VS_MAX_BOX) _vsFail('bad-nal')
  const message = await P.rd.get(o, n)
  if (isEntryPoint(message)) return
  const filler = _vsFiller(n)
  if (message.length === n && filler.every((byte, at) => byte === message[at])) return
  _vsW(P, o, filler)
  _vsNote(P, 'SEI')
}

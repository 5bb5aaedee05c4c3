/**
 * WebM and Matroska. Stay: how to time and decode picture and sound, the index, and their blocks. A live recording may end
 * anywhere; what it broke off becomes a Void.
 */
import { u64le } from '../../base/bytes.ts'
import {
  _VE, _vsEbmlKids, _vsEl, _vsParent, _vsVint, _vsVlen, _vsVoidAt, elementNumber, elementText, type ElementHeader, type ElementRef,
} from './elements.ts'
import { _VS_MAX_BOX, _vsNote, _vsW, _vsWb, _vsZ, _vsZb, countNode, type Patches, type StripPlan } from './plan.ts'
import { _VS_WIN, isZeroRange } from './reader.ts'
import { _vsFail } from './refusal.ts'
import { _vsAnnexB, _vsNalRec, _vsNals, type NalLayout } from './units.ts'

const DOC_TYPE = 0x4282
const _VE_HDR_KEEP = new Set([0x4286, 0x42f7, 0x42f2, 0x42f3, DOC_TYPE, 0x4287, 0x4285, 0x4281])
const SEEK = new Set([0x4dbb])
const TIMESTAMP_SCALE = 0x2ad7b1, DURATION = 0x4489, MUXING_APP = 0x4d80, WRITING_APP = 0x5741
const _VE_INFO_KEEP = new Set([TIMESTAMP_SCALE, DURATION])
const ENTRIES = new Set<number>([_VE.ENTRY])
const TRACK_NUMBER = 0xd7, TRACK_TYPE = 0x83, TRACK_UID = 0x73c5, CODEC_ID = 0x86, CODEC_PRIVATE = 0x63a2
const TRACK_OPERATION = 0xe2, CONTENT_ENCODINGS = 0x6d80, VIDEO = 0xe0, PIXEL_WIDTH = 0xb0, PIXEL_HEIGHT = 0xba
const _VE_ENTRY_KEEP = new Set([
  TRACK_NUMBER, TRACK_UID, TRACK_TYPE, 0xb9, 0x88, 0x55aa, 0x55ab, 0x55ac, 0x55ad, 0x55ae, 0x55af, 0x9c, 0x6de7, 0x6df8, 0x23e383,
  0x234e7a, 0x23314f, 0x537f, 0x55ee, 0x41e4, 0x22b59c, 0x22b59d, CODEC_ID, CODEC_PRIVATE, 0xaa, 0x6fab, 0x56aa, 0x56bb, VIDEO, 0xe1,
  TRACK_OPERATION, CONTENT_ENCODINGS,
])
const ENCRYPTED_BLOCK = 0xaf
const _VE_CLUSTER_KIDS = new Set<number>([0xe7, 0x5854, 0xa7, 0xab, _VE.SBLOCK, _VE.BGROUP, ENCRYPTED_BLOCK, _VE.VOID, _VE.CRC])
/** A cluster of unknown size ends where one of these begins. */
const _VE_UPPER = new Set<number>([
  _VE.EBML, _VE.SEG, _VE.SEEKHEAD, _VE.INFO, _VE.TRACKS, _VE.CLUSTER, _VE.CUES, 0x1254c367, 0x1941a469, 0x1043a770,
])
const LACED = 0x06
const UNITS: Record<string, NalLayout['kind']> = { 'V_MPEG4/ISO/AVC': 'avc', 'V_MPEGH/ISO/HEVC': 'hevc', V_MJPEG: 'jpeg' }
const PROBE = 1 << 16

interface Segment {
  end: number
  /** Written live: nobody knew its length. */
  isLive: boolean
  /** Track number to whether it stays; nothing before the tracks were seen. */
  tracks?: Map<number, boolean>
  nal: Map<number, NalLayout>
}

export async function _vsWebm(P: StripPlan): Promise<void> {
  const { rd } = P
  const header = _vsEl(await rd.at(0, 16), 0)
  if (header?.id !== _VE.EBML || header.len < 0 || header.hd + header.len > 4096) return _vsFail('not-webm')
  const start = header.hd + header.len
  const b = await rd.get(0, start)
  if (b.length < start) _vsFail('not-webm')
  let type = ''
  _vsParent(P, b, 0, { ...header, i: 0, end: start }, 1, _VE_HDR_KEEP, 'EBML', (k) => { if (k.id === DOC_TYPE) type = elementText(b, k) })
  if (type !== 'webm' && type !== 'matroska') _vsFail('not-webm')

  const segment = _vsEl(await rd.at(start, 16), 0)
  if (segment?.id !== _VE.SEG) return _vsFail('no-segment')
  const isLive = segment.len < 0
  const end = isLive ? P.size : start + segment.hd + segment.len
  if (end > P.size) _vsFail('truncated')
  await walkSegment(P, start + segment.hd, { end, isLive, nal: new Map() })
  if (end < P.size) {
    _vsZ(P, end, P.size - end)
    if (P.size - end > PROBE || !(await isZeroRange(rd, end, P.size))) _vsNote(P, '<after-segment>')
  }
  P.kind = type === 'webm' ? 'webm' : 'mkv'
  P.mime = type === 'webm' ? 'video/webm' : 'video/x-matroska'
}

async function walkSegment(P: StripPlan, start: number, seg: Segment): Promise<void> {
  for (let q = start; q < seg.end;) {
    countNode(P.nodes, 'too-many-elements')
    const c = _vsEl(await P.rd.at(q, 16), 0)
    if (!c) {
      if (!seg.isLive || seg.end - q >= 16) _vsFail('bad-element')
      return breakOff(P, q, seg.end, '<trailing>')
    }
    if (seg.isLive && c.id === _VE.EBML) return breakOff(P, q, seg.end, '<chained>')
    if (c.len < 0 && c.id !== _VE.CLUSTER) _vsFail('bad-element')
    const end = q + c.hd + c.len
    if (end > seg.end) {
      if (!seg.isLive) _vsFail('truncated')
      return breakOff(P, q, seg.end, '<trailing>')
    }
    if (c.id === _VE.CLUSTER) {
      const { next, cut } = await _vsCluster(P, q, c, seg)
      if (cut !== undefined) return breakOff(P, cut, seg.end, '<trailing>')
      q = next!
      continue
    }
    await levelOne(P, q, c, seg)
    q = end
  }
}

function breakOff(P: Patches, o: number, end: number, label: string): void {
  if (end - o >= 2) _vsVoidAt(P, undefined, 0, o, end - o, label)
  else _vsZ(P, o, end - o)
}

async function levelOne(P: StripPlan, q: number, c: ElementHeader, seg: Segment): Promise<void> {
  const total = c.hd + c.len
  if (c.id === _VE.CUES) return
  if (c.id === _VE.VOID) return _vsZ(P, q + c.hd, c.len)
  if (c.id !== _VE.SEEKHEAD && c.id !== _VE.INFO && c.id !== _VE.TRACKS) {
    _vsVoidAt(P, undefined, 0, q, total, `0x${c.id.toString(16)}`)
    return
  }
  if (total > _VS_MAX_BOX) _vsFail('element-too-big')
  const b = await P.rd.get(q, total)
  if (b.length < total) _vsFail('truncated')
  const m = { ...c, i: 0, end: total }
  if (c.id === _VE.SEEKHEAD) _vsParent(P, b, q, m, 2, SEEK, 'SeekHead')
  else if (c.id === _VE.INFO) cleanInfo(P, b, q, m)
  else {
    seg.tracks ??= new Map()
    _vsParent(P, b, q, m, 2, ENTRIES, 'Tracks', (k) => trackEntry(P, b, q, k, seg))
  }
}

function cleanInfo(P: StripPlan, b: Uint8Array, A: number, m: ElementRef): void {
  let scale = 1_000_000
  let duration = 0
  _vsParent(P, b, A, m, 2, _VE_INFO_KEEP, 'Info', (k) => {
    if (k.id === TIMESTAMP_SCALE) scale = elementNumber(b, k)
    else duration = elementFloat(b, k)
  }, (k) => {
    if (k.id !== MUXING_APP && k.id !== WRITING_APP) return false
    // The format wants both, if empty.
    if (_vsZb(P, b, A, k.i + k.hd, k.len)) _vsNote(P, k.id === MUXING_APP ? 'MuxingApp' : 'WritingApp')
    return true
  })
  if (scale && duration) P.info.dur = (duration * scale) / 1e9
}

function elementFloat(b: Uint8Array, k: ElementRef): number {
  const view = new DataView(b.buffer, b.byteOffset + k.i + k.hd, k.len)
  return k.len === 4 ? view.getFloat32(0) : k.len === 8 ? view.getFloat64(0) : 0
}

function trackEntry(P: StripPlan, b: Uint8Array, A: number, m: ElementRef, { tracks, nal }: Segment): void {
  const kids = _vsEbmlKids(P.nodes, b, m.i + m.hd, m.end, 3)
  const find = (id: number): ElementRef | undefined => kids.find((k) => k.id === id)
  const number = elementNumber(b, find(TRACK_NUMBER), -1)
  const type = elementNumber(b, find(TRACK_TYPE), -1)
  const isKept = number > 0 && (type === 1 || type === 2) && !tracks!.has(number)
  if (number > 0 && !tracks!.has(number)) tracks!.set(number, isKept)
  if (!isKept) {
    _vsVoidAt(P, b, A, m.i, m.end - m.i, `TrackEntry(type ${type})`)
    return
  }
  // It names other tracks by their UIDs, which are about to change.
  if (find(TRACK_OPERATION)) _vsFail('track-operation')
  const codec = elementText(b, find(CODEC_ID))
  const kind = type === 1 ? UNITS[codec] : undefined
  if (kind) {
    if (find(CONTENT_ENCODINGS)) _vsFail('content-encoding')
    nal.set(number, { kind, ls: 0 })
  }
  if (type === 1) {
    P.video = true
    const picture = find(VIDEO)
    if (picture && !P.info.w) {
      const sides = _vsEbmlKids(P.nodes, b, picture.i + picture.hd, picture.end, 4)
      const side = (id: number): number => elementNumber(b, sides.find((k) => k.id === id))
      Object.assign(P.info, { w: side(PIXEL_WIDTH), h: side(PIXEL_HEIGHT) })
    }
  } else P.audio = true
  _vsParent(P, b, A, m, 3, _VE_ENTRY_KEEP, 'TrackEntry', (k) => {
    // Some recorders make it of the time.
    if (k.id === TRACK_UID && k.len && _vsWb(P, b, A, k.i + k.hd, plainUid(number, k.len))) _vsNote(P, 'TrackUID')
    if (k.id === CODEC_PRIVATE && kind && kind !== 'jpeg') nal.set(number, { kind, ls: _vsNalRec(P, b, A, k.i + k.hd, k.end, kind) })
  })
}

/** The track's number, in as many bytes as its UID had. */
function plainUid(number: number, length: number): Uint8Array {
  const uid = new Uint8Array(length)
  const bytes = u64le(number).subarray(0, length)
  uid.set(bytes.reverse(), length - bytes.length)
  if (uid.every((byte) => byte === 0)) uid[length - 1] = 1
  return uid
}

/** Where the segment goes on, or where a live recording was cut off. */
async function _vsCluster(P: StripPlan, q: number, c: ElementHeader, seg: Segment): Promise<{ next?: number; cut?: number }> {
  if (!seg.tracks) _vsFail('cluster-before-tracks')
  const before = P.patches.length
  const isOpen = c.len < 0
  const end = isOpen ? seg.end : q + c.hd + c.len
  const mayBreakOff = isOpen && seg.isLive
  let crc: { at: number; length: number } | undefined
  let next = end
  let cut: number | undefined
  for (let at = q + c.hd; at < end;) {
    countNode(P.nodes, 'too-many-elements')
    const h = await P.rd.at(at, 32)
    const k = _vsEl(h, 0)
    if (!k) {
      if (!mayBreakOff || end - at >= 32) _vsFail('bad-element')
      cut = at
      break
    }
    if (isOpen && _VE_UPPER.has(k.id)) {
      next = at
      break
    }
    if (k.len < 0) _vsFail('bad-element')
    const length = k.hd + k.len
    if (at + length > end) {
      if (!mayBreakOff) _vsFail('truncated')
      cut = at
      break
    }
    if (k.id === _VE.CRC) crc = { at, length }
    else if (k.id === _VE.SBLOCK || k.id === _VE.BGROUP) await walkBlock(P, at, h, k, seg)
    else if (k.id === _VE.VOID) {
      if (k.len > _VS_WIN || !(await isZeroRange(P.rd, at + k.hd, at + length))) _vsZ(P, at + k.hd, k.len)
    } else if (k.id === ENCRYPTED_BLOCK) _vsVoidAt(P, undefined, 0, at, length, 'EncryptedBlock')
    else if (!_VE_CLUSTER_KIDS.has(k.id)) _vsVoidAt(P, undefined, 0, at, length, `Cluster/0x${k.id.toString(16)}`)
    at += length
  }
  if (crc && P.patches.length > before) _vsVoidAt(P, undefined, 0, crc.at, crc.length)
  return cut === undefined ? { next } : { cut }
}

async function walkBlock(P: StripPlan, at: number, h: Uint8Array, k: ElementHeader, { tracks, nal }: Segment): Promise<void> {
  const block = k.id === _VE.SBLOCK ? { at, h, k } : await firstBlock(P, at + k.hd, at + k.hd + k.len)
  const number = block ? _vsVint(block.h, block.k.hd) : -1
  if (!tracks!.get(number)) {
    _vsVoidAt(P, undefined, 0, at, k.hd + k.len, `Block(track ${number})`)
    return
  }
  const layout = nal.get(number)
  if (!layout || !block) return
  // Behind the track's number stand a time in two bytes and one of flags.
  const head = block.k.hd + _vsVlen(block.h[block.k.hd]!) + 3
  const start = block.at + head
  const end = block.at + block.k.hd + block.k.len
  if (block.h.length < head || start > end) _vsFail('bad-block')
  if (block.h[head - 1]! & LACED) _vsFail('laced-video')
  if (layout.ls || layout.kind === 'jpeg') await _vsNals(P, layout, [start, end - start])
  else await _vsAnnexB(P, layout.kind, start, end)
}

async function firstBlock(P: StripPlan, from: number, to: number): Promise<{ at: number; h: Uint8Array; k: ElementHeader } | undefined> {
  for (let at = from; at < to;) {
    countNode(P.nodes, 'too-many-elements')
    const h = await P.rd.at(at, 32)
    const k = _vsEl(h, 0)
    if (!k || k.len < 0 || at + k.hd + k.len > to) return _vsFail('bad-element')
    if (k.id === _VE.BLOCK) return { at, h, k }
    at += k.hd + k.len
  }
  return undefined
}

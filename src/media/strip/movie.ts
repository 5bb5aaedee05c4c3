/**
 * MP4, QuickTime and their fragmented form. Whatever no container names becomes free space, tracks other than picture and
 * sound go whole, and of the media data stays what the remaining tracks play.
 */
import { gConcat, u32le } from '../../base/bytes.ts'
import { _vs4cc, _vsU32 } from '../bytes.ts'
import {
  _VS_FREE, _VS_PAD, _vsKill, _vsOther, _vsTimes, _vsWhitelist, kidsOf, payloadOf, type BoxRef,
} from './boxes.ts'
import { _VS_FIRST, _VS_IMG_BRANDS } from './family.ts'
import { _VS_MAX_BOX, _VS_MAX_MOOV, _vsNote, _vsW, _vsZ, countNode, type StripPlan } from './plan.ts'
import { _vsU64, isZeroRange } from './reader.ts'
import { _vsFail } from './refusal.ts'
import { _vsTrakRanges, dropTrack, fragmentRuns, keepOnly, type Ranges } from './samples.ts'
import { _vsTrak, dropReferences, type TrackScan } from './track.ts'
import { _vsNals } from './units.ts'

/** A box of the file itself; `i` counts from the file's first byte. */
type TopBox = BoxRef

interface WalkContext {
  /** QuickTime's flavour of the format. */
  qt: boolean
  kept: Map<number, TrackScan>
  /** Track to the size its fragments' samples have unless they say otherwise. */
  trex: Map<number, number>
  ranges: Ranges
}

const STAYS = new Set(['ftyp', 'styp', 'sidx', 'ssix'])
const _VS_KEEP = {
  mvex: new Set(['mehd', 'trex', 'leva', 'trep']),
  mfra: new Set(['tfra', 'mfro']),
  traf: new Set(['tfhd', 'tfdt', 'trun', 'sbgp', 'sgpd', 'subs', 'saiz', 'saio', 'senc', 'sdtp']),
}

export async function _vsMp4(P: StripPlan): Promise<void> {
  const boxes = await topBoxes(P)
  if (!_VS_FIRST.has(boxes[0]!.t)) _vsFail('not-isobmff')
  const ctx: WalkContext = { qt: await isQuickTime(P, boxes), kept: new Map(), trex: new Map(), ranges: { R: [], starts: [], blind: false } }
  const movies = boxes.filter(({ t }) => t === 'moov').length
  if (movies !== 1) _vsFail(movies ? 'multi-moov' : 'no-moov')

  const media: [number, number][] = []
  let isAfterMovie = false
  for (const k of boxes) {
    if (k.tail) await clearTrailing(P, k)
    else if (k.t === 'moov') {
      if (k.sz > _VS_MAX_MOOV) _vsFail('moov-too-big')
      walkMovie(P, await load(P, k), k, ctx)
      isAfterMovie = true
    } else if (k.t === 'moof') {
      if (!isAfterMovie) _vsFail('moof-before-moov')
      if (k.sz > _VS_MAX_BOX) _vsFail('box-too-big')
      _vsMoof(P, await load(P, k), k, ctx)
    } else if (k.t === 'mdat') media.push([k.i + k.hd, k.i + k.sz])
    else if (k.t === 'mfra') {
      if (k.sz > _VS_MAX_BOX) _vsFail('box-too-big')
      _vsWhitelist(P, await load(P, k), k.i, { ...k, i: 0 }, _VS_KEEP.mfra, 'mfra', 1)
    } else if (_VS_PAD.has(k.t)) _vsZ(P, k.i + k.hd, payloadOf(k))
    else if (!STAYS.has(k.t)) {
      const header = k.lg ? 16 : 8
      _vsW(P, k.i + 4, _VS_FREE)
      _vsZ(P, k.i + header, k.sz - header)
      _vsNote(P, k.t)
    }
  }

  keepOnly(P, ctx.ranges, media)
  for (const { nal, ns } of ctx.kept.values()) if (nal) await _vsNals(P, nal, ns)
  P.kind = ctx.qt ? 'mov' : 'mp4'
  P.mime = ctx.qt ? 'video/quicktime' : 'video/mp4'
}

async function topBoxes(P: StripPlan): Promise<TopBox[]> {
  const boxes: TopBox[] = []
  for (let i = 0; i < P.size;) {
    const h = await P.rd.at(i, 16)
    const left = P.size - i
    const t = _vs4cc(h, 4)
    const short = _vsU32(h, 0)
    const lg = short === 1
    const hd = (lg ? 16 : 8) + (t === 'uuid' ? 16 : 0)
    const isWhole = left >= (lg ? 16 : 8)
    const sz = !isWhole ? 0 : lg ? _vsU64(h, 8) : short || left
    if (sz < hd || sz > left) {
      if (!boxes.length || ['moov', 'mdat', 'moof'].includes(t)) _vsFail('truncated')
      boxes.push({ t: '', i, sz: left, hd: 0, lg: false, tail: true })
      break
    }
    countNode(P.nodes, 'too-many-boxes')
    boxes.push({ t, i, sz, hd, lg, tail: false })
    i += sz
  }
  return boxes
}

async function load(P: StripPlan, k: TopBox): Promise<Uint8Array> {
  const b = await P.rd.get(k.i, k.sz)
  return b.length < k.sz ? _vsFail('truncated') : b
}

async function isQuickTime(P: StripPlan, boxes: readonly TopBox[]): Promise<boolean> {
  const k = boxes.find(({ t }) => t === 'ftyp')
  if (!k) return true
  if (k.sz < 16 || k.sz > 4096) _vsFail('bad-ftyp')
  const b = await load(P, k)
  for (let at = 8; at + 4 <= b.length; at += at === 8 ? 8 : 4) if (_VS_IMG_BRANDS.has(_vs4cc(b, at))) _vsFail('image-brand')
  return _vs4cc(b, 8) === 'qt  '
}

/** Behind the last box: free space of its own length, or zeros where no header fits. */
async function clearTrailing(P: StripPlan, { i, sz }: TopBox): Promise<void> {
  if (sz < 8) {
    if (!(await isZeroRange(P.rd, i, i + sz))) _vsNote(P, '<trailing>')
    _vsZ(P, i, sz)
    return
  }
  _vsW(P, i, gConcat(u32le(sz <= 0xffffffff ? sz : 0).reverse(), _VS_FREE))
  _vsZ(P, i + 8, sz - 8)
  _vsNote(P, '<trailing>')
}

function walkMovie(P: StripPlan, b: Uint8Array, { i: A, ...top }: TopBox, ctx: WalkContext): void {
  const tracks: TrackScan[] = []
  for (const k of kidsOf(P.nodes, b, { ...top, i: 0 }, 1)) {
    switch (k.t) {
      case 'mvhd':
        _vsTimes(P, b, A, k)
        P.info.dur = durationOf(b, k)
        break
      case 'trak': tracks.push(_vsTrak(P, b, A, k, ctx.qt)); break
      case 'mvex': movieExtends(P, b, A, k, ctx); break
      case 'iods': break
      case 'cmov': return _vsFail('compressed-moov')
      default: _vsOther(P, b, A, k, 'moov')
    }
  }
  for (const T of tracks) {
    if (!(T.handler === 'vide' || T.handler === 'soun') || !T.id || ctx.kept.has(T.id)) {
      _vsKill(P, b, A, T.k, `trak(${T.handler.trim() || '?'})`)
      dropTrack(b, T, ctx.ranges)
    } else keepTrack(P, b, T, ctx)
  }
  for (const T of ctx.kept.values()) dropReferences(P, b, A, T, ctx.kept)
}

function durationOf(b: Uint8Array, k: BoxRef): number {
  const start = k.i + k.hd
  const wide = b[start] === 1
  if (payloadOf(k) < (wide ? 32 : 20)) return 0
  const scale = _vsU32(b, start + (wide ? 20 : 12))
  const duration = wide ? _vsU64(b, start + 24) : _vsU32(b, start + 16)
  return scale ? duration / scale : 0
}

function movieExtends(P: StripPlan, b: Uint8Array, A: number, k: BoxRef, ctx: WalkContext): void {
  for (const kid of kidsOf(P.nodes, b, k, 2)) {
    if (!_VS_KEEP.mvex.has(kid.t)) _vsOther(P, b, A, kid, 'mvex')
    if (kid.t !== 'trex') continue
    if (payloadOf(kid) < 24) _vsFail('bad-trex')
    ctx.trex.set(_vsU32(b, kid.i + kid.hd + 4), _vsU32(b, kid.i + kid.hd + 16))
  }
}

function keepTrack(P: StripPlan, b: Uint8Array, T: TrackScan, ctx: WalkContext): void {
  if (T.enc) _vsFail('encrypted')
  if (T.ext) _vsFail('external-data')
  if (T.nalMix) _vsFail('mixed-entries')
  ctx.kept.set(T.id, T)
  for (const patch of T.P.patches) P.patches.push(patch)
  for (const label of T.P.removed) _vsNote(P, label)
  if (T.handler === 'vide') {
    P.video = true
    if (T.w && !P.info.w) Object.assign(P.info, { w: Math.round(T.w), h: Math.round(T.h), rot: T.rot })
  } else P.audio = true
  _vsTrakRanges(b, T, ctx.ranges)
}

function _vsMoof(P: StripPlan, b: Uint8Array, { i: A, ...top }: TopBox, ctx: WalkContext): void {
  let previousEnd: number | undefined
  for (const k of kidsOf(P.nodes, b, { ...top, i: 0 }, 1)) {
    if (k.t === 'mfhd') continue
    if (k.t !== 'traf') {
      _vsOther(P, b, A, k, 'moof')
      continue
    }
    const kids = kidsOf(P.nodes, b, k, 2)
    const { id, end } = fragmentRuns(b, kids, ctx.ranges, {
      moof: A, previousEnd, defaultSize: (track) => ctx.trex.get(track) ?? 0, track: (track) => ctx.kept.get(track),
    })
    previousEnd = end
    if (!ctx.kept.has(id)) _vsKill(P, b, A, k, `traf#${id}`)
    else for (const kid of kids) if (!_VS_KEEP.traf.has(kid.t)) _vsOther(P, b, A, kid, 'traf')
  }
}

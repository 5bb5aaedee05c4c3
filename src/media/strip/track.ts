/** One track of a movie: what its boxes may keep, and what they tell of its samples. */
import { _vs4cc, _vsU16, _vsU32 } from '../bytes.ts'
import { _vsKill, _vsKids, _vsOther, _vsTimes, _vsWhitelist, kidsOf, payloadOf, type BoxRef } from './boxes.ts'
import { _vsNote, _vsZb, type Nodes, type Patches, type StripPlan } from './plan.ts'
import { _vsFail, Refusal } from './refusal.ts'
import { TABLES, type SampledTrack, type SoundLayout } from './samples.ts'
import { _vsNalCfg, type NalLayout, type UnitKind } from './units.ts'

/**
 * What one walk of a `trak` by `_vsTrak` finds out. Nothing is decided here: `enc`, `ext` and
 * `nalMix` are marks for the caller, and `id` stays 0 when no `tkhd` turns up.
 */
export interface TrackScan extends SampledTrack {
  k: BoxRef
  id: number
  /** Its own patches: they count only when the track stays. */
  P: Patches
  tref: { k: BoxRef; ids: number[] }[]
  /** Protected; or with its media in another file. */
  enc: boolean
  ext: boolean
  w: number
  h: number
  rot: number
  /** Descriptions seen, and whether they disagree on how samples are cut. */
  entries: number
  nalMix: boolean
}

const set = (names: string): ReadonlySet<string> => new Set(names.split('|'))
const _VS_KEEP = {
  edts: set('elst'),
  tapt: set('clef|prof|enof'),
  minf: set('vmhd|smhd|hmhd|nmhd|sthd|gmhd'),
  stbl: set('stsd|stts|ctts|cslg|stsc|stsz|stz2|stco|co64|stss|stps|stsh|sdtp|sbgp|sgpd|subs|saiz|saio|padb|stdp'),
}
/** Inside a sample description: how to decode it, and how to show it. */
const _VS_ENTRY_KEEP = set(
  'avcC|avcE|hvcC|hvcE|lhvC|av1C|vpcC|vvcC|dvcC|dvvC|dvwC|esds|dOps|dfLa|alac|dac3|dec3|dac4|ddts|dmlp|mhaC|m4ds|d263|damr|dvc1|glbl|wave|'
  + 'chan|chnl|srat|btrt|pasp|clap|colr|fiel|gama|mdcv|clli|SmDm|CoLL|cloc|cclv|amve|ccst|hfov|vexu|st3d|sv3d|SA3D|sinf|pcmC|uncC|cmpd|'
  + 'jp2h|mjqt|mjht|ARES|APRG|SMI |strf',
)
/** Those of a known size: nothing may hang on behind it. */
const _VS_ENTRY_FIXED: Record<string, number> = { mdcv: 24, clli: 4, SmDm: 28, CoLL: 8, cloc: 5 }
const _VS_ENC = set('encv|enca|enct|encs|encm|encf|drms|drmi|drmt|drac')
const _VS_AVC = set('avc1|avc2|avc3|avc4|dva1|dvav')
/** Those of a fourth kind lack the marks by which notes are found. */
const _VS_JPEG = set('jpeg|mjpa|dmb1')
const _VS_HEVC = set('hvc1|hvc2|hev1|hev2|dvh1|dvhe')

/**
 * `b` holds the boxes and `A` is where its first byte lies in the file, so a position `i` in `b`
 * is `A + i` there. `qt` marks a QuickTime file.
 */
export function _vsTrak(P: StripPlan, b: Uint8Array, A: number, k: BoxRef, qt: boolean): TrackScan {
  // Patches and notes are the track's own, but the node counter is the plan's very object, so its
  // count runs on from track to track.
  const TP: Patches = { patches: [], removed: [], nodes: P.nodes }
  const T: TrackScan = {
    k, id: 0, handler: '', P: TP, tref: [], enc: false, ext: false, w: 0, h: 0, rot: 0, entries: 0, nalMix: false, ns: [],
  }
  let media: BoxRef | undefined
  for (const kid of kidsOf(TP.nodes, b, k, 2)) {
    switch (kid.t) {
      case 'tkhd': trackHeader(b, A, kid, T); break
      case 'mdia':
        // Walked after the loop, so that a second `mdia` is refused before either has filled `T`.
        if (media) _vsFail('bad-trak')
        media = kid
        break
      case 'edts': case 'tapt': _vsWhitelist(TP, b, A, kid, _VS_KEEP[kid.t], kid.t, 3); break
      case 'tref': references(b, A, kid, T); break
      default: _vsOther(TP, b, A, kid, 'trak')
    }
  }
  if (media) walkMedia(b, A, media, T, qt)
  return T
}

function trackHeader(b: Uint8Array, A: number, k: BoxRef, T: TrackScan): void {
  const start = k.i + k.hd
  // Version 1 writes both times and the duration in 8 bytes instead of 4. That moves the id by 8
  // and what stands behind the duration by 12, and lengthens the payload from 84 to 96.
  const wide = b[start] === 1 ? 1 : 0
  if (payloadOf(k) < 84 + 12 * wide) _vsFail('bad-tkhd')
  _vsTimes(T.P, b, A, k)
  T.id = _vsU32(b, start + 12 + 8 * wide)
  const matrix = start + 40 + 12 * wide
  // `| 0` makes the matrix entries signed. A first pair of 0 and 65536 gives 90 degrees; 0 and
  // -65536 gives -90, which the next line turns into 270.
  const turn = Math.atan2(_vsU32(b, matrix + 4) | 0, _vsU32(b, matrix) | 0)
  T.rot = (Math.round((turn * 180) / Math.PI) + 360) % 360
  // 16.16 fixed point: 20971520 / 65536 = 320.
  T.w = _vsU32(b, matrix + 36) / 65536
  T.h = _vsU32(b, matrix + 40) / 65536
}

function references(b: Uint8Array, A: number, k: BoxRef, T: TrackScan): void {
  for (const kid of kidsOf(T.P.nodes, b, k, 3)) {
    if (kid.tail) {
      _vsZb(T.P, b, A, kid.i, kid.sz)
      continue
    }
    const ids: number[] = []
    for (let at = kid.i + kid.hd; at + 4 <= kid.i + kid.sz; at += 4) ids.push(_vsU32(b, at))
    T.tref.push({ k: kid, ids })
  }
}

function walkMedia(b: Uint8Array, A: number, k: BoxRef, T: TrackScan, qt: boolean): void {
  const kids = kidsOf(T.P.nodes, b, k, 3)
  // What the track is decides how the rest is read.
  for (const kid of kids) if (kid.t === 'hdlr') _vsHdlr(T.P, b, A, kid, T)
  // A second pass, because `_vsEntry` asks for `T.handler`, which would still be empty if the
  // `minf` stood before the `hdlr`.
  for (const kid of kids) {
    if (kid.t === 'mdhd') _vsTimes(T.P, b, A, kid)
    else if (kid.t === 'minf') walkMediaInformation(b, A, kid, T, qt)
    else if (kid.t !== 'hdlr') _vsOther(T.P, b, A, kid, 'mdia')
  }
}

function _vsHdlr(P: Patches, b: Uint8Array, A: number, k: BoxRef, T?: TrackScan): void {
  const start = k.i + k.hd
  if (payloadOf(k) < 12) _vsFail('bad-hdlr')
  // The first handler wins. The `hdlr` inside `minf` is passed without `T`, as it tells how data
  // is reached and could otherwise pose as the track's kind.
  if (T) T.handler ||= _vs4cc(b, start + 8)
  // What stands behind the type is blanked, the name included. `_vsZb` tells whether there was
  // anything to blank, so a field already empty gets no note.
  if (_vsZb(P, b, A, start + 12, payloadOf(k) - 12)) _vsNote(P, 'hdlr.name')
}

function walkMediaInformation(b: Uint8Array, A: number, k: BoxRef, T: TrackScan, qt: boolean): void {
  for (const kid of kidsOf(T.P.nodes, b, k, 4)) {
    if (kid.t === 'hdlr') _vsHdlr(T.P, b, A, kid)
    else if (kid.t === 'dinf') dataReferences(b, A, kid, T)
    else if (kid.t === 'stbl') _vsStbl(b, A, kid, T, qt)
    else if (!_VS_KEEP.minf.has(kid.t)) _vsOther(T.P, b, A, kid, 'minf')
  }
}

function dataReferences(b: Uint8Array, A: number, k: BoxRef, T: TrackScan): void {
  for (const kid of kidsOf(T.P.nodes, b, k, 5)) {
    if (kid.t !== 'dref') {
      _vsOther(T.P, b, A, kid, 'dinf')
      continue
    }
    if (payloadOf(kid) < 8) _vsFail('bad-dref')
    for (const entry of kidsOf(T.P.nodes, b, kid, 6, 8)) {
      const start = entry.i + entry.hd
      if (entry.tail) _vsZb(T.P, b, A, entry.i, entry.sz)
      else if (payloadOf(entry) < 4) _vsFail('bad-dref')
      // The media lies in this file, whatever path stands beside that.
      else if (b[start + 3]! & 1) _vsZb(T.P, b, A, start + 4, payloadOf(entry) - 4)
      else T.ext = true
    }
  }
}

function _vsStbl(b: Uint8Array, A: number, k: BoxRef, T: TrackScan, qt: boolean): void {
  T.st = {}
  for (const kid of kidsOf(T.P.nodes, b, k, 5)) {
    const table = TABLES.find((name) => name === kid.t)
    if (table) {
      if (T.st[table]) _vsFail('bad-stbl')
      T.st[table] = kid
    } else if (kid.t === 'stsd') {
      if (payloadOf(kid) < 8) _vsFail('bad-stsd')
      for (const entry of kidsOf(T.P.nodes, b, kid, 6, 8)) _vsEntry(b, A, entry, T, qt)
    } else if (!_VS_KEEP.stbl.has(kid.t)) _vsOther(T.P, b, A, kid, 'stbl')
  }
}

function _vsEntry(b: Uint8Array, A: number, e: BoxRef, T: TrackScan, qt: boolean): void {
  if (e.tail) {
    _vsZb(T.P, b, A, e.i, e.sz)
    return
  }
  if (_VS_ENC.has(e.t)) T.enc = true
  if (T.handler === 'vide') videoEntry(b, A, e, T)
  if (T.handler === 'soun') soundEntry(b, A, e, T, qt)
}

function videoEntry(b: Uint8Array, A: number, e: BoxRef, T: TrackScan): void {
  if (e.sz < 86) _vsFail('bad-stsd')
  const hadVendor = _vsZb(T.P, b, A, e.i + 20, 4)
  // The call stands before `||` so that the compressor name is blanked even when there was a
  // vendor.
  if (_vsZb(T.P, b, A, e.i + 50, 32) || hadVendor) _vsNote(T.P, 'stsd.vendor/compressor')
  cleanEntry(b, A, e, 86, T.P)
  const kind: UnitKind | undefined = _VS_AVC.has(e.t) ? 'avc' : _VS_HEVC.has(e.t) ? 'hevc' : undefined
  if (e.t === 'mjpb') _vsFail('bad-jpeg')
  const layout: NalLayout | undefined = kind ? _vsNalCfg(T.P, b, A, e.i + 86, e.i + e.sz, kind) : _VS_JPEG.has(e.t) ? { kind: 'jpeg', ls: 0 } : undefined
  // The first description sets the layout, later ones are compared with it. Lengths of 4 bytes in
  // one and 2 in the next set `nalMix`, since `nal` can describe a single way of cutting.
  if (!T.entries++) T.nal = layout
  else if (T.nal?.kind !== layout?.kind || T.nal?.ls !== layout?.ls) T.nalMix = true
}

function soundEntry(b: Uint8Array, A: number, e: BoxRef, T: TrackScan, qt: boolean): void {
  if (e.sz < 36) _vsFail('bad-stsd')
  if (_vsZb(T.P, b, A, e.i + 20, 4)) _vsNote(T.P, 'stsd.vendor')
  const version = _vsU16(b, e.i + 16)
  // QuickTime's longer descriptions are also written into MP4 files, and the other way round.
  const long = version === 1 ? 52 : version === 2 ? 72 : 36
  // Tries the places where child boxes could begin, the file family's usual one first, and takes
  // the first from which the rest splits into boxes. A version 1 description in an MP4 is tried at
  // 36, then at 52.
  const offset = (qt ? [long, 36] : [36, long]).find((at) => at <= e.sz && splits(b, e, at))
  if (offset !== undefined) cleanEntry(b, A, e, offset, T.P)
  T.snd ??= soundLayout(b, e, qt ? version : 0)
}

function splits(b: Uint8Array, e: BoxRef, offset: number): boolean {
  try {
    // A trial with a counter of its own, so that a failed attempt does not use up the plan's
    // count.
    _vsKids({ n: 0 }, b, e.i + offset, e.i + e.sz, 7)
    return true
  } catch (error) {
    // A refusal just means the wrong offset; anything else is an error in the code and must not
    // pass for one.
    if (error instanceof Refusal) return false
    throw error
  }
}

function cleanEntry(b: Uint8Array, A: number, e: BoxRef, offset: number, P: Patches): void {
  for (const kid of _vsKids(P.nodes, b, e.i + offset, e.i + e.sz, 7)) {
    // `Infinity` lets types without a fixed size through. A `clli` of 10 bytes keeps 4 and loses
    // 6.
    const fixed = Object.hasOwn(_VS_ENTRY_FIXED, kid.t) ? _VS_ENTRY_FIXED[kid.t]! : Infinity
    if (!_VS_ENTRY_KEEP.has(kid.t)) _vsOther(P, b, A, kid, `stsd/${e.t}`)
    else if (kid.t === 'sv3d') sphere(b, A, kid, P, P.nodes)
    else if (payloadOf(kid) > fixed && _vsZb(P, b, A, kid.i + kid.hd + fixed, payloadOf(kid) - fixed)) _vsNote(P, `stsd/${kid.t}.tail`)
  }
}

function sphere(b: Uint8Array, A: number, k: BoxRef, P: Patches, nodes: Nodes): void {
  for (const kid of kidsOf(nodes, b, k, 8)) {
    // The 4 bytes of version and flags stay and the text behind them goes. A shorter `svhd` falls
    // to the other branch and is handled as foreign.
    if (kid.t === 'svhd' && payloadOf(kid) >= 4) {
      if (_vsZb(P, b, A, kid.i + kid.hd + 4, payloadOf(kid) - 4)) _vsNote(P, 'svhd.source')
    } else if (kid.t !== 'proj') _vsOther(P, b, A, kid, 'sv3d')
  }
}

function soundLayout(b: Uint8Array, e: BoxRef, version: number): SoundLayout {
  const at = (offset: number): number => _vsU32(b, e.i + offset)
  const snd: SoundLayout = { fmt: e.t, ch: _vsU16(b, e.i + 24), bits: _vsU16(b, e.i + 26), spf: 0, bpf: 0 }
  if (version === 1 && e.sz >= 52) Object.assign(snd, { spf: at(36), bpf: at(44) })
  if (version === 2 && e.sz >= 72) Object.assign(snd, { ch: at(48), bits: at(56), bpf: at(64), spf: at(68) })
  // Packs 64 samples of a channel into 34 bytes, so 640 mono samples take 10 * 34 = 340. A packing
  // the file states is kept here, while the three formats below overwrite it.
  if (e.t === 'ima4' && !snd.spf) Object.assign(snd, { spf: 64, bpf: 34 * snd.ch })
  if (e.t === 'MAC3') Object.assign(snd, { spf: 6, bpf: 2 * snd.ch })
  if (e.t === 'MAC6') Object.assign(snd, { spf: 6, bpf: snd.ch })
  if (e.t === 'agsm') Object.assign(snd, { spf: 160, bpf: 33 })
  return snd
}

/** References to tracks of which none is left. */
export function dropReferences(P: Patches, b: Uint8Array, A: number, { tref }: TrackScan, kept: ReadonlyMap<number, unknown>): void {
  // `kept` must be complete by now. Ids 1 and 2 with just 1 kept leave the reference whole; one
  // without ids is left alone.
  for (const { k, ids } of tref) if (ids.length && !ids.some((id) => kept.has(id))) _vsKill(P, b, A, k, `tref/${k.t}`)
}

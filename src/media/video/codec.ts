/**
 * Which decoder a video needs, by its own bytes. Some devices play a format they don't know as sound over a black picture,
 * so it is asked for before.
 */
import { _sigAt, _vs4cc, _vsU16, _vsU32 } from '../bytes.ts'
import { _vsKids, kidsOf, payloadOf, type BoxRef } from '../strip/boxes.ts'
import { _VE, _vsEbmlKids, _vsEl, elementNumber, elementText, type ElementRef } from '../strip/elements.ts'
import { _VS_MAX_BOX, type Nodes } from '../strip/plan.ts'
import { _vsReader, _vsU64, type ByteReader, type Source } from '../strip/reader.ts'
import { Refusal } from '../strip/refusal.ts'
import { vidSniff } from '../strip/family.ts'

/**
 * Empty for a type that isn't in the tables; the size and colour are still filled in then.
 */
export type CodecFamily = 'avc' | 'hevc' | 'av1' | 'vp9' | 'vp8' | 'prores' | 'mp4v' | 'mjpeg' | 'vvc' | 'h263' | ''

export interface VidCodecInfo {
  fam: CodecFamily
  /** The type of the sample description, or Matroska's name of the codec. */
  fourcc: string
  /** The codec and the container as a device is asked for them; no codec where none can be asked for. */
  vc: string
  ct: string
  w: number
  h: number
  /** Bits of a colour, and the code points of its transfer and primaries; 0 when absent. */
  bd: number
  trc: number
  prim: number
  dv: { profile: number; level: number; bl: number } | null
  hdr: boolean
  /**
   * Set only from the configuration of H.264 or HEVC. The same number means different profiles in
   * the two, so read it together with `fam`.
   */
  prof?: number
  /** Further picture tracks. */
  alts?: VidCodecInfo[]
}

/**
 * The whole `moov` is held in memory at once, so a larger one is given up before it is read.
 */
const _VC_MAX_MOOV = 16 << 20
const _VC_MAX_NODES = 200_000
const MAX_BOXES = 4096, MAX_ELEMENTS = 1024, MAX_TRACKS = 4

/**
 * Goes through the top level of the file only as far as the description of its tracks. The first
 * picture track becomes the result and the others its `alts`. Null means that nothing could be
 * learned, whether from another format, a limit passed or a failed read; callers get no exception.
 */
export async function vidCodecInfo(src: Source): Promise<VidCodecInfo | null> {
  try {
    const rd = _vsReader(src)
    const family = vidSniff(await rd.at(0, 16))
    const [first, ...alts] = family === 'isobmff' ? await _vcMp4(rd) : family === 'ebml' ? await _vcEbml(rd) : []
    if (first && alts.length) first.alts = alts
    return first ?? null
  } catch {
    return null
  }
}

/**
 * Matroska tracks start from this too, so H.264 and HEVC in them keep `video/mp4`; only AV1, VP9
 * and VP8 change it to WebM.
 */
const blank = (fourcc: string, w: number, h: number): VidCodecInfo =>
  ({ fam: '', fourcc, vc: '', ct: 'video/mp4', w, h, bd: 8, trc: 0, prim: 0, dv: null, hdr: false })

async function _vcMp4(rd: ByteReader): Promise<VidCodecInfo[]> {
  let at = 0
  for (let boxes = 0; boxes < MAX_BOXES && at + 8 <= rd.size; boxes++) {
    const h = await rd.at(at, 16)
    const short = _vsU32(h, 0)
    if (short === 1 && h.length < 16) return []
    // A size of 1 means that the real one follows in eight bytes, which makes the header 16 long;
    // 0 means that the box reaches to the end of the file.
    const size = short === 1 ? _vsU64(h, 8) : short || rd.size - at
    const hd = short === 1 ? 16 : 8
    // A size smaller than its own header could keep the loop from moving forward, and one past the
    // end can't be followed.
    if (size < hd || at + size > rd.size) return []
    if (_vs4cc(h, 4) === 'moov') {
      if (size > _VC_MAX_MOOV) return []
      const b = await rd.get(at, size)
      return b.length < size ? [] : movieTracks(b, { t: 'moov', i: 0, sz: size, hd, lg: short === 1, tail: false })
    }
    // Jumps over the content, so media data in front of `moov` needn't be read, however large.
    at += size
  }
  return []
}

function movieTracks(b: Uint8Array, movie: BoxRef): VidCodecInfo[] {
  // One count for all walks through this movie, so that many small tracks together meet the same
  // limit as one large one.
  const nodes: Nodes = { n: 0, max: _VC_MAX_NODES }
  const found: VidCodecInfo[] = []
  // Passes a missing box on as undefined, so a chain of calls ends quietly wherever a level is
  // absent.
  const inside = (k: BoxRef | undefined, type: string): BoxRef | undefined => k && kidsOf(nodes, b, k, 1).find(({ t }) => t === type)
  for (const track of kidsOf(nodes, b, movie, 1)) {
    if (track.t !== 'trak' || found.length >= MAX_TRACKS) continue
    const media = inside(track, 'mdia')
    const handler = inside(media, 'hdlr')
    // Four bytes of version and flags and four more come before the handler's type, which is why
    // 12 are needed.
    if (!handler || payloadOf(handler) < 12 || !_sigAt(b, handler.i + handler.hd + 8, 'vide')) continue
    const descriptions = inside(inside(inside(media, 'minf'), 'stbl'), 'stsd')
    if (!descriptions || payloadOf(descriptions) < 8) continue
    const entry = kidsOf(nodes, b, descriptions, 1, 8).find(({ tail }) => !tail)
    if (entry && entry.sz >= 86) found.push(_vcEntry(b, entry, nodes))
  }
  return found
}

const types = (fam: CodecFamily, names: string, prefix = ''): [string, { fam: CodecFamily; prefix: string }][] =>
  names.split(' ').map((name) => [name, { fam, prefix }])
/**
 * The prefix is what a device is asked for in place of the type found: `dvh1` is asked for as
 * `hvc1`, `dvhe` as `hev1`. Families without one write their own string or have none.
 */
const ENTRIES = new Map([
  ...types('avc', 'avc1 avc2 dva1', 'avc1'), ...types('avc', 'avc3 avc4 dvav', 'avc3'),
  ...types('hevc', 'hvc1 hvc2 dvh1', 'hvc1'), ...types('hevc', 'hev1 hev2 dvhe', 'hev1'),
  ...types('av1', 'av01 dav1'), ...types('vp9', 'vp09'), ...types('vp8', 'vp08'),
  ...types('prores', 'apcn apch apcs apco ap4h ap4x aprn aprh'), ...types('mp4v', 'mp4v'), ...types('mjpeg', 'jpeg mjpa mjpb dmb1'),
  ...types('vvc', 'vvc1 vvi1'), ...types('h263', 's263 h263'),
])

/** One description of a picture track. */
function _vcEntry(b: Uint8Array, e: BoxRef, nodes: Nodes): VidCodecInfo {
  const ci = blank(e.t, _vsU16(b, e.i + 32), _vsU16(b, e.i + 34))
  const kids = extensions(b, e, nodes)
  /** The payload of the first box of a type, when it has as many bytes. */
  const payload = (type: string, least = 4): Uint8Array | undefined => {
    // Boxes with less than four bytes of payload are passed over. The first one left decides, even
    // if it is shorter than `least` and a longer one follows.
    const k = kids.find(({ t, sz, hd }) => t === type && sz - hd >= 4)
    return k && payloadOf(k) >= least ? b.subarray(k.i + k.hd, k.i + k.sz) : undefined
  }
  const color = payload('colr', 10)
  if (color && (_sigAt(color, 0, 'nclx') || _sigAt(color, 0, 'nclc'))) Object.assign(ci, { prim: _vsU16(color, 4), trc: _vsU16(color, 6) })
  const dolby = payload('dvcC', 5) ?? payload('dvvC', 5) ?? payload('dvwC', 5)
  if (dolby) {
    // Seven bits of profile, six of level, three of other flags: 0x102d gives profile 8 and level
    // 5.
    const word = _vsU16(dolby, 2)
    ci.dv = { profile: word >> 9, level: (word >> 3) & 63, bl: dolby[4]! >> 4 }
  }
  const { fam, prefix } = ENTRIES.get(e.t) ?? { fam: '', prefix: '' }
  ci.fam = fam
  if (fam === 'avc') _vcAvc(ci, payload('avcC'), prefix)
  if (fam === 'hevc') _vcHevc(ci, payload('hvcC', 23), prefix)
  if (fam === 'av1') _vcAv1(ci, payload('av1C'))
  if (fam === 'vp9') vp9(ci, payload('vpcC', 7))
  // Has to come last: it judges by the depth, colour and Dolby values gathered above.
  return _vcDone(ci)
}

function extensions(b: Uint8Array, e: BoxRef, nodes: Nodes): BoxRef[] {
  try {
    return _vsKids(nodes, b, e.i + 86, e.i + e.sz, 1)
  } catch (error) {
    // The type alone still names the family.
    if (error instanceof Refusal) return []
    // Any other error ends in `vidCodecInfo`, which then answers null for the whole file.
    throw error
  }
}

const _vcHex = (value: number, width = 1): string => value.toString(16).toUpperCase().padStart(width, '0')

/** H.264 profiles that can be asked for; the everyday ones go without a name. */
const _VC_AVC_PROF: Record<number, string> = {
  66: '', 77: '', 100: '', 88: 'Extended', 110: 'High 10', 122: 'High 4:2:2', 244: 'High 4:4:4', 44: 'CAVLC 4:4:4', 118: 'Multiview High',
  128: 'Stereo High', 134: 'MFC High', 135: 'MFC Depth High', 138: 'Multiview Depth High', 139: 'Enhanced Multiview Depth High',
  83: 'Scalable Baseline', 86: 'Scalable High',
}
const _VC_HEVC_PROF: Record<number, string> = {
  3: 'Main Still Picture', 4: 'RExt', 5: 'High Throughput', 6: 'Multiview', 7: 'Scalable', 8: '3D', 9: 'SCC', 10: 'Scalable RExt',
  11: 'High Throughput SCC',
}

function _vcAvc(ci: VidCodecInfo, c: Uint8Array | undefined, prefix: string): void {
  if (!c) return
  // Kept even when no string can be made from it; a profile missing from the table leaves `vc`
  // empty.
  ci.prof = c[1]!
  // Reserved bits: some devices refuse them, and play the file all the same.
  if (ci.prof in _VC_AVC_PROF) ci.vc = `${prefix}.${_vcHex(ci.prof, 2)}${_vcHex(c[2]! & 0xfc, 2)}${_vcHex(c[3]!, 2)}`
}

function _vcHevc(ci: VidCodecInfo, c: Uint8Array | undefined, prefix: string): void {
  if (!c) return
  ci.prof = c[1]! & 31
  ci.bd = 8 + (c[17]! & 7)
  let flags = 0
  // The flags are written in reverse order of bits: 0x60000000 has bits 30 and 29 set and becomes
  // 2 + 4 = 6. Powers are added because a shift into bit 31 would turn negative.
  for (let bit = 0; bit < 32; bit++) if ((_vsU32(c, 2) >>> bit) & 1) flags += 2 ** (31 - bit)
  const constraints = [...c.subarray(6, 12)]
  // Only zeros at the end are dropped: B0 and five zeros become `B0`, while a zero between two
  // other bytes stays.
  while (constraints.at(-1) === 0) constraints.pop()
  const level = `${c[1]! & 0x20 ? 'H' : 'L'}${c[12]!}`
  // The two top bits choose a letter before the profile, and 0 means none. A whole example is
  // `hvc1.1.6.L93.B0`.
  ci.vc = [prefix, `${['', 'A', 'B', 'C'][c[1]! >> 6]}${ci.prof}`, _vcHex(flags), level, ...constraints.map((byte) => _vcHex(byte))].join('.')
}

const twoDigits = (value: number): string => String(value).padStart(2, '0')

function _vcAv1(ci: VidCodecInfo, c: Uint8Array | undefined): void {
  // Marker bit and version 1 in one byte. With any other, the family is still known but there is
  // no string to ask with.
  if (c?.[0] !== 0x81) return
  const profile = c[1]! >> 5
  // Twelve bits exist only in profile 2; elsewhere the second flag is ignored. The bytes 0x08 and
  // 0x4c give `av01.0.08M.10`.
  ci.bd = !(c[2]! & 0x40) ? 8 : c[2]! & 0x20 && profile === 2 ? 12 : 10
  ci.vc = `av01.${profile}.${twoDigits(c[1]! & 31)}${c[2]! & 0x80 ? 'H' : 'M'}.${twoDigits(ci.bd)}`
}

const _VC_VP9_LV = new Set([10, 11, 20, 21, 30, 31, 40, 41, 50, 51, 52, 60, 61, 62])

function vp9(ci: VidCodecInfo, c: Uint8Array | undefined): void {
  // The first four bytes are version and flags, so the profile is byte 4, the level byte 5 and the
  // depth the upper half of byte 6.
  if (!c || c[4]! > 3) return
  const depth = c[6]! >> 4
  ci.bd = depth === 10 || depth === 12 ? depth : 8
  ci.vc = `vp09.0${c[4]!}.${_VC_VP9_LV.has(c[5]!) ? c[5]! : 10}.${twoDigits(ci.bd)}`
}

function _vcDone(ci: VidCodecInfo): VidCodecInfo {
  // Ten bits alone are not enough: they count only together with primaries 9. A Dolby layer or one
  // of the two transfers is enough even at eight bits.
  ci.hdr = !!ci.dv || ci.trc === 16 || ci.trc === 18 || (ci.bd >= 10 && ci.prim === 9)
  return ci
}

async function _vcEbml(rd: ByteReader): Promise<VidCodecInfo[]> {
  const header = _vsEl(await rd.at(0, 16), 0)
  if (header?.id !== _VE.EBML || header.len < 0) return []
  const start = header.hd + header.len
  const segment = _vsEl(await rd.at(start, 16), 0)
  if (segment?.id !== _VE.SEG) return []
  let at = start + segment.hd
  // A negative length stands for an unknown one, as in a live recording; the segment then runs to
  // the end of the file.
  const end = segment.len < 0 ? rd.size : Math.min(rd.size, at + segment.len)
  for (let elements = 0; elements < MAX_ELEMENTS && at < end; elements++) {
    const k = _vsEl(await rd.at(at, 16), 0)
    // An element of unknown length can't be jumped over, and tracks that come only after the first
    // cluster are not looked for.
    if (!k || k.len < 0 || k.id === _VE.CLUSTER) return []
    const size = k.hd + k.len
    if (k.id === _VE.TRACKS) {
      if (size > _VS_MAX_BOX) return []
      const b = await rd.get(at, size)
      return b.length < size ? [] : _vcTracks(b, k.hd)
    }
    at += size
  }
  return []
}

const TRACK_TYPE = 0x83, CODEC_ID = 0x86, CODEC_PRIVATE = 0x63a2, VIDEO = 0xe0, PIXEL_WIDTH = 0xb0, PIXEL_HEIGHT = 0xba
const COLOUR = 0x55b0, TRANSFER = 0x55ba, PRIMARIES = 0x55bb, BITS = 0x55b2
const MPEG4_PART2 = new Set(['V_MPEG4/ISO/SP', 'V_MPEG4/ISO/ASP', 'V_MPEG4/ISO/AP'])

function _vcTracks(b: Uint8Array, start: number): VidCodecInfo[] {
  const nodes: Nodes = { n: 0, max: _VC_MAX_NODES }
  const kidsIn = (k: ElementRef | undefined): ElementRef[] => (k ? _vsEbmlKids(nodes, b, k.i + k.hd, k.end, 2) : [])
  const found: VidCodecInfo[] = []
  for (const entry of _vsEbmlKids(nodes, b, start, b.length, 1)) {
    if (entry.id !== _VE.ENTRY || found.length >= MAX_TRACKS) continue
    const kids = kidsIn(entry)
    const find = (id: number, among = kids): ElementRef | undefined => among.find((k) => k.id === id)
    if (elementNumber(b, find(TRACK_TYPE)) !== 1) continue
    const picture = kidsIn(find(VIDEO))
    const colour = kidsIn(find(COLOUR, picture))
    const ci = blank(elementText(b, find(CODEC_ID)), elementNumber(b, find(PIXEL_WIDTH, picture)), elementNumber(b, find(PIXEL_HEIGHT, picture)))
    ci.trc = elementNumber(b, find(TRANSFER, colour))
    ci.prim = elementNumber(b, find(PRIMARIES, colour))
    // Only a first value: the codec's own data, read below, may replace it before `_vcDone` judges
    // the colour.
    ci.bd = elementNumber(b, find(BITS, colour)) || 8
    const own = find(CODEC_PRIVATE)
    // Without private data the array is empty and fails each check of length, so the family is set
    // while a codec that needs the data gets no string.
    matroskaCodec(ci, own ? b.subarray(own.i + own.hd, own.end) : new Uint8Array(0))
    found.push(_vcDone(ci))
  }
  return found
}

/**
 * VP8 and VP9 are asked for by name alone and need no private data. An id that isn't listed leaves
 * `fam` empty, and with it the label.
 */
function matroskaCodec(ci: VidCodecInfo, c: Uint8Array): void {
  const id = ci.fourcc
  const atLeast = (length: number): Uint8Array | undefined => (c.length >= length ? c : undefined)
  if (id === 'V_MPEG4/ISO/AVC') {
    ci.fam = 'avc'
    _vcAvc(ci, atLeast(4), 'avc1')
  } else if (id === 'V_MPEGH/ISO/HEVC') {
    ci.fam = 'hevc'
    _vcHevc(ci, atLeast(23), 'hvc1')
  } else if (id === 'V_AV1') {
    Object.assign(ci, { fam: 'av1', ct: 'video/webm' })
    _vcAv1(ci, atLeast(4))
  } else if (id === 'V_VP9') Object.assign(ci, { fam: 'vp9', vc: 'vp9', ct: 'video/webm' })
  else if (id === 'V_VP8') Object.assign(ci, { fam: 'vp8', vc: 'vp8', ct: 'video/webm' })
  else if (id.startsWith('V_PRORES')) ci.fam = 'prores'
  else if (MPEG4_PART2.has(id)) ci.fam = 'mp4v'
  else if (id === 'V_MJPEG') ci.fam = 'mjpeg'
  else if (id === 'V_MPEGI/ISO/VVC') ci.fam = 'vvc'
}

const _VC_LABEL: Record<string, [long: string, short: string]> = {
  avc: ['H.264', 'H.264'], hevc: ['HEVC (H.265)', 'HEVC'], av1: ['AV1', 'AV1'], vp9: ['VP9', 'VP9'], vp8: ['VP8', 'VP8'],
  prores: ['Apple ProRes', 'ProRes'], mp4v: ['MPEG-4 Part 2', 'MPEG-4 Part 2'], mjpeg: ['Motion JPEG', 'MJPEG'], vvc: ['H.266 (VVC)', 'VVC'],
  h263: ['H.263', 'H.263'],
}

/** The format's name for the person, with what is unusual about it unless `short`. */
export function vidCodecLabel(ci: VidCodecInfo | null, short = false): string {
  const label = ci && _VC_LABEL[ci.fam]
  if (!label) return ''
  if (short) return label[1]
  // A missing profile becomes -1, which is in neither table. Everyday H.264 profiles have an empty
  // name there, and the filter below drops it.
  const profile = (ci.fam === 'avc' ? _VC_AVC_PROF : ci.fam === 'hevc' ? _VC_HEVC_PROF : {})[ci.prof ?? -1]
  const additions = [profile, ci.hdr && 'HDR'].filter(Boolean).join(', ')
  if (!additions) return label[0]
  // Additions go inside brackets that are already there: `HEVC (H.265)` becomes `HEVC (H.265,
  // HDR)`, but `H.264` becomes `H.264 (High 10, HDR)`.
  return label[0].endsWith(')') ? `${label[0].slice(0, -1)}, ${additions})` : `${label[0]} (${additions})`
}

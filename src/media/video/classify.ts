/** Whether a file is a video, by its first bytes. What it calls itself only decides where they cannot tell. */
import { readU32le } from '../../base/bytes.ts'
import { _sigAt, _vs4cc, _vsU32 } from '../bytes.ts'
import { _VS_IMG_BRANDS, vidSniff } from '../strip/family.ts'
import { isDeclaredVideo, vidBaseMime } from './names.ts'
import { _vidBrand, _vidFind } from './sniff.ts'

/** Covers the headers of the older formats, and four packets of a broadcast stream. */
export const VID_HEAD = 65536

export type VideoVerdict =
  /** To be stripped. One that looks like sound may go as a plain file when that fails and no picture track shows. */
  | { strip: true; audioish: boolean }
  /** A known format that cannot be cleaned. */
  | { refuse: string }
  /** Calls itself a video and is none that is known. */
  | { refuseStrip: 'not-video' }

const VID_AUDIO_BRANDS = new Set(['M4A ', 'M4B ', 'M4P ', 'F4A ', 'F4B '])
const _VID_ASF_VIDEO = '\xc0\xef\x19\xbc\x4d\x5b\xcf\x11\xa8\xfd\x00\x80\x5f\x5c\x44\x2b'

/** Nothing for what is no video: it goes on as the file that it is. */
export function vidClassify(head: Uint8Array, mime: string, _name = ''): VideoVerdict | null {
  const declared = isDeclaredVideo(mime)
  const audio = vidBaseMime(mime).startsWith('audio/')
  const family = vidSniff(head)
  if (family === 'ebml') return { strip: true, audioish: !declared && audio }
  // A text may have a word like "free" where a container names its first box.
  if (_vidText(head)) return null
  if (family) {
    const brand = _vidBrand(head)
    return _VS_IMG_BRANDS.has(brand) ? null : { strip: true, audioish: !declared && (audio || VID_AUDIO_BRANDS.has(brand)) }
  }
  const known = vidMagicFmt(head)
  if (known) {
    const { fmt, video } = known
    if (video === false) return null
    const isSilent = video === null && (fmt === 'Ogg' ? !declared : audio)
    return isSilent ? null : { refuse: fmt }
  }
  return declared ? { refuseStrip: 'not-video' } : null
}

function _vidText(head: Uint8Array): boolean {
  const end = Math.min(head.length, 1024)
  for (let i = 0; i < end;) {
    const lead = head[i++]!
    if (lead === 0) return false
    const more = lead < 0x80 ? 0 : lead < 0xc2 ? -1 : lead < 0xe0 ? 1 : lead < 0xf0 ? 2 : lead < 0xf5 ? 3 : -1
    if (more < 0) return false
    for (let at = 0; at < more; at++, i++) {
      if (i >= end) return true
      if ((head[i]! & 0xc0) !== 0x80) return false
    }
  }
  return end > 0
}

/** The known containers that cannot be cleaned. `video` is null where the head cannot tell. */
function vidMagicFmt(h: Uint8Array): { fmt: string; video: boolean | null } | null {
  if (h.length < 12) return null
  if (_sigAt(h, 0, 'RIFF') && (_sigAt(h, 8, 'AVI ') || _sigAt(h, 8, 'AVIX'))) return { fmt: 'AVI', video: true }
  if (_vidSync(h, 0, 188) || _vidSync(h, 4, 192)) return { fmt: 'MPEG-TS', video: null }
  if (_sigAt(h, 0, '\0\0\x01\xba')) return { fmt: 'MPEG', video: null }
  if (_sigAt(h, 0, '\0\0\x01\xb3')) return { fmt: 'MPEG', video: true }
  if (_sigAt(h, 0, 'FLV\x01')) return { fmt: 'FLV', video: (h[4]! & 1) !== 0 }
  if (_sigAt(h, 0, '\x30\x26\xb2\x75\x8e\x66\xcf\x11')) return { fmt: 'WMV/ASF', video: _vidAsfVideo(h) }
  if (_sigAt(h, 0, '.RMF')) return { fmt: 'RealMedia', video: _vidRmVideo(h) }
  if (_sigAt(h, 0, '\x06\x0e\x2b\x34')) return { fmt: 'MXF', video: null }
  if (!_sigAt(h, 0, 'OggS')) return null
  const isPicture = ['\x80theora', 'OVP80', '\x01video\0', 'BBCD\0'].some((mark) => _vidFind(h, mark) >= 0)
  return { fmt: 'Ogg', video: isPicture || null }
}

/** Packets of a broadcast stream begin alike; two alone could be chance. */
function _vidSync(h: Uint8Array, o: number, stride: number): boolean {
  let packets = 0
  for (let at = o; at < h.length && packets < 6; at += stride, packets++) if (h[at] !== 0x47) return false
  return packets >= 4
}

function _vidAsfVideo(h: Uint8Array): boolean | null {
  const size = h.length < 24 ? 0 : readU32le(h, 16) + (readU32le(h, 20) & 0xffffff) * 2 ** 32
  if (_vidFind(h, _VID_ASF_VIDEO, 30, Math.min(h.length, size || h.length)) >= 0) return true
  return size > 30 && size <= h.length ? false : null
}

function _vidRmVideo(h: Uint8Array): boolean | null {
  for (let at = 0, chunks = 0; at + 10 <= h.length && chunks < 64; chunks++) {
    const size = _vsU32(h, at + 4)
    if (_sigAt(h, at, 'DATA')) return false
    const end = Math.min(h.length, at + size)
    if (_sigAt(h, at, 'MDPR') && (_vidFind(h, 'video/', at, end) >= 0 || _vidFind(h, 'VIDO', at, end) >= 0)) return true
    if (size < 10) return null
    at += size
  }
  return _vidFind(h, 'video/x-pn-') >= 0 || null
}

const VIDEO_CODEC = /^V_(VP8|VP9|AV1|MPEG|MS\/|THEORA|REAL|QUICKTIME|UNCOMPRESSED|DIRAC|PRORES|FFV1)/

/** Whether a picture track shows anywhere in these bytes. */
export function vidLooksVideo(bytes: Uint8Array | null): boolean {
  if (!bytes) return false
  for (let i = _vidFind(bytes, 'hdlr'); i >= 0; i = _vidFind(bytes, 'hdlr', i + 1)) if (_sigAt(bytes, i + 12, 'vide')) return true
  for (let i = _vidFind(bytes, 'V_', 2); i >= 0; i = _vidFind(bytes, 'V_', i + 1)) {
    if (bytes[i - 2] === 0x86 && bytes[i - 1]! & 0x80 && VIDEO_CODEC.test(String.fromCharCode(...bytes.subarray(i, i + 16)))) return true
  }
  return false
}

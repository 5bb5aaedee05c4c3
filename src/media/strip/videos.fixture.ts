/** Videos put together by hand, a box or element at a time: whole to a reader of containers, and nothing to watch. */
import { u16be } from '../../base/bytes.ts'
import { join, latin1, u32 } from '../image/pictures.fixture.ts'

type Content = string | Uint8Array
const zeros = (length: number): string => '\0'.repeat(length)

export const box = (type: string, ...content: Content[]): Uint8Array => {
  const inside = join(...content)
  return join(u32(8 + inside.length), type, inside)
}
/** With version and flags, as most boxes of a movie have them. */
export const full = (type: string, ...content: Content[]): Uint8Array => box(type, zeros(4), ...content)
const table = (type: string, entrySize: number, ...entries: number[]): Uint8Array =>
  full(type, u32(entries.length / entrySize), ...entries.map(u32))

export const unit = (...content: Content[]): Uint8Array => join(u32(join(...content).length), ...content)
export const SLICE = unit('\x65a picture')
export const MESSAGE = unit('\x06GPS 52.5N')
/** The same length, and nothing said. */
export const SILENCE = unit('\x06\x03\x06\xff\xff\xff\xff\xff\xff\x80')

export const avc1 = (...extra: Uint8Array[]): Uint8Array => box(
  'avc1', zeros(6), '\0\x01', zeros(4), 'VEND', zeros(8), u16be(320), u16be(240), zeros(14), '\x0ccompressor 1', zeros(19), '\0\x18\xff\xff',
  box('avcC', '\x01\x64\0\x1f\xff\xe0\0'), ...extra,
)
export const sound = (type: string, channels: number, bits: number): Uint8Array =>
  box(type, zeros(6), '\0\x01', zeros(4), 'VEND', u16be(channels), u16be(bits), zeros(4), u32(48000 * 65536))

interface Track {
  id: number
  handler: string
  entry: Uint8Array
  /** Where each chunk begins, with one sample in each. */
  chunks: number[]
  sizes: number[]
  perChunk?: number
  /** One size for all samples, as uncompressed sound has it. */
  constant?: number
  extra?: Uint8Array[]
  dataFlags?: string
}

export function track({ id, handler, entry, chunks, sizes, perChunk = 1, constant = 0, extra = [], dataFlags = '\0\0\0\x01' }: Track): Uint8Array {
  const times = u32(3_800_000_000)
  const matrix = join(u32(0), u32(65536), zeros(8), u32(-65536), zeros(16))
  return box(
    'trak',
    full('tkhd', times, times, u32(id), zeros(24), matrix, u32(320 * 65536), u32(240 * 65536)),
    ...extra,
    box(
      'mdia', full('mdhd', times, times, u32(1000), u32(3000), zeros(4)), full('hdlr', zeros(4), handler, zeros(12), 'A phone of mine\0'),
      box(
        'minf', box('dinf', full('dref', u32(1), box('url ', dataFlags, 'file:///home/me'))),
        box(
          'stbl', full('stsd', u32(1), entry), table('stts', 2, constant ? 1000 : sizes.length, 1), table('stsc', 3, 1, perChunk, 1),
          constant ? full('stsz', u32(constant), u32(1000)) : full('stsz', u32(0), u32(sizes.length), ...sizes.map(u32)), table('stco', 1, ...chunks),
        ),
      ),
    ),
  )
}

export const ftyp = (brand = 'isom'): Uint8Array => box('ftyp', brand, zeros(4), 'isommp42')
/** Where the media data begins, behind `ftyp` and the header of `mdat`. */
export const MEDIA = 32
export const movie = (media: Content, tracks: Uint8Array[], { brand = 'isom', extra = [] as Uint8Array[] } = {}): Uint8Array => join(
  ftyp(brand), box('mdat', media),
  box('moov', full('mvhd', u32(3_800_000_000), u32(3_800_000_000), u32(1000), u32(3000), zeros(80)), ...tracks, ...extra),
)

/** A phone's video: a message before the picture, places in a track of their own, and in the movie's own notes. */
export function phoneVideo(): Uint8Array {
  const place = 'place 1;'
  const video = join(MESSAGE, SLICE)
  const at = [MEDIA, MEDIA + video.length + place.length]
  return join(
    movie(join(video, place, SLICE, 'hidden'), [
      track({ id: 1, handler: 'vide', entry: avc1(), chunks: at, sizes: [video.length, SLICE.length], extra: [box('tref', box('cdsc', u32(2)))] }),
      track({ id: 2, handler: 'meta', entry: full('mett'), chunks: [MEDIA + video.length], sizes: [place.length] }),
    ], { extra: [box('udta', box('\xa9xyz', '+52.5200+013.4050/'))] }),
    box('uuid', '0123456789abcdef', '<x:xmpmeta>'),
  )
}

/** An element whose size takes four bytes; `undefined` as content of a live one, whose size nobody knew. */
export const element = (id: number, ...content: Content[]): Uint8Array => {
  const inside = join(...content)
  return join(idBytes(id), u32(0x10000000 | inside.length), inside)
}
export const open = (id: number, ...content: Content[]): Uint8Array => join(idBytes(id), '\xff', ...content)
const idBytes = (id: number): Uint8Array => u32(id).subarray(Math.clz32(id) >> 3)

export const EBML = element(0x1a45dfa3, element(0x4282, 'webm\0\0'))
export const entry = (number: number, type: number, codec: string, ...extra: Uint8Array[]): Uint8Array => element(
  0xae, element(0xd7, Uint8Array.of(number)), element(0x83, Uint8Array.of(type)), element(0x73c5, 'at 03:04'), element(0x86, codec), ...extra,
)
export const block = (number: number, frame: Content, flags = '\x80'): Uint8Array => element(0xa3, Uint8Array.of(0x80 | number), '\0\0', flags, frame)
export const info = (): Uint8Array => element(
  0x1549a966, element(0xbf, 'crc!'), element(0x2ad7b1, '\x0f\x42\x40'), element(0x4489, '\x45\x3b\x80\0'), element(0x7ba9, 'My street'),
  element(0x5741, 'Recorder 1'),
)
export const AVC = element(0x63a2, '\x01\x64\0\x1f\xff\xe0\0')

export const webVideo = (): Uint8Array => join(EBML, element(
  0x18538067, info(),
  element(0x1654ae6b, entry(1, 1, 'V_MPEG4/ISO/AVC', AVC), entry(2, 17, 'S_TEXT/UTF8')),
  element(0x1f43b675, element(0xe7, '\0'), block(1, join(MESSAGE, SLICE)), block(2, 'At home'), block(1, SLICE)),
  element(0x1254c367, 'Tags: Berlin'),
), 'behind the end')

export const textOf = (bytes: Uint8Array): string => String.fromCharCode(...bytes)
export { join, latin1, u32 }

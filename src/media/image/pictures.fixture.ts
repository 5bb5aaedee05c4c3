/** Pictures put together by hand, a segment or chunk at a time. They have the form of a picture and no pixels worth looking at. */
import { gConcat, u16be, u32le } from '../../base/bytes.ts'

export const latin1 = (text: string): Uint8Array => Uint8Array.from(text, (letter) => letter.charCodeAt(0))
const bytesOf = (content: string | Uint8Array): Uint8Array => (typeof content === 'string' ? latin1(content) : content)
export const join = (...parts: (string | Uint8Array)[]): Uint8Array => gConcat(...parts.map(bytesOf))
export const u32 = (value: number): Uint8Array => u32le(value).reverse()

/** One JPEG segment: marker, length, content. */
export const segment = (marker: number, content: string | Uint8Array = ''): Uint8Array =>
  join(Uint8Array.of(0xff, marker), u16be(2 + content.length), content)
export const jfif = (thumbnail = ''): Uint8Array => segment(0xe0, join('JFIF\0\x01\x02\0\0\x48\0\x48', thumbnail ? '\x01\x01' : '\0\0', thumbnail))
export const frame = (width: number, height: number, marker = 0xc0): Uint8Array =>
  segment(marker, join('\x08', u16be(height), u16be(width), '\x01\x01\x11\0'))
export const scan = (data = '\x12\xff\0\x34\xff\xd0\x56'): Uint8Array => join(segment(0xda, '\x01\x01\0\0\x3f\0'), data)
export const SOI = '\xff\xd8', EOI = '\xff\xd9'
/** The smallest whole one. */
export const jpeg = (width = 64, height = 48): Uint8Array => join(SOI, jfif(), segment(0xdb, '\0'.repeat(65)), frame(width, height), scan(), EOI)

export const pngChunk = (type: string, data: string | Uint8Array = ''): Uint8Array => join(u32(data.length), type, data, 'crc!')
export const header = (width: number, height: number): Uint8Array => pngChunk('IHDR', join(u32(width), u32(height), '\x08\x02\0\0\0'))
export const png = (...chunks: Uint8Array[]): Uint8Array => join('\x89PNG\r\n\x1a\n', ...chunks)

export const webpChunk = (type: string, data: string | Uint8Array): Uint8Array =>
  join(type, u32le(data.length), data, data.length % 2 ? '\0' : '')
export function webp(...chunks: Uint8Array[]): Uint8Array {
  const body = join('WEBP', ...chunks)
  return join('RIFF', u32le(body.length), body)
}
/** The extended header: which extras follow, and the size. */
export const vp8x = (flags: number, width = 64, height = 48): Uint8Array =>
  webpChunk('VP8X', join(Uint8Array.of(flags, 0, 0, 0), u32le(width - 1).subarray(0, 3), u32le(height - 1).subarray(0, 3)))

/** A TIFF directory with one entry, as EXIF holds it. */
export const tiff = (orientation: number, { type = 3, tag = 0x112, offset = 8 } = {}): Uint8Array =>
  join('MM\0*', u32(offset), '\0\x01', u16be(tag), u16be(type), u32(1), u16be(orientation), '\0\0', u32(0))

/** Whether a picture moves. What cannot be read counts as moving: it would lose more than it shows. */
import { _sigAt, _vs4cc } from '../bytes.ts'
import { peChunks } from './chunks.ts'
import { colorTable, skipSubBlocks } from './gif.ts'
import type { ImageKind } from './kind.ts'

export function imgAnimated(b: Uint8Array, kind: ImageKind): boolean {
  switch (kind) {
    case 'gif': return gifAnimated(b)
    case 'png': return peChunks(b, kind, (type) => (type === 'acTL' ? true : type === 'IDAT' || type === 'IEND' ? false : undefined)) ?? false
    case 'webp': return (b.length >= 21 && _sigAt(b, 12, 'VP8X') && (b[20]! & 2) !== 0)
      || (peChunks(b, kind, (type) => type === 'ANIM' || type === 'ANMF' || undefined) ?? false)
    case 'heif': return _vs4cc(b, 8) === 'avis'
    default: return false
  }
}

function gifAnimated(b: Uint8Array): boolean {
  if (b.length < 14) return true
  let images = 0
  for (let at = 13 + colorTable(b[10]!); at < b.length;) {
    const block = b[at]
    if (block === 0x3b) return images > 1
    if (block === 0x21) {
      // The extension that lets a picture play again and again.
      if (b[at + 1] === 0xff && b[at + 2] === 11 && _sigAt(b, at + 3, 'NETSCAPE2.0')) return true
      at = skipSubBlocks(b, at + 2)
    } else if (block === 0x2c) {
      if (++images > 1) return true
      at = skipSubBlocks(b, at + 11 + colorTable(b[at + 9]!))
    } else return true
  }
  return images !== 1
}

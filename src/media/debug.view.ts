/** What the client makes of pictures and videos, tried on bytes that a script brings. Nothing here looks at what people keep. */
import { rgbaToThumbHash, thumbHashToRGBA } from 'thumbhash'
import { imgAnimated } from './image/animation.ts'
import { decodeDimsOk } from './image/dimensions.ts'
import { imgKind } from './image/kind.ts'
import { imgOrientation } from './image/orientation.ts'
import { isMetadataFree, stripImageMeta } from './image/strip.ts'
import { fileRisk } from './risk/gate.ts'
import { isVideoMetadataFree, stripVideoMeta } from './strip/strip.ts'
import { canvasTampered } from './surface.ts'
import { VID_HEAD, vidClassify } from './video/classify.ts'
import { vidCodecInfo } from './video/codec.ts'
import { vidThB64, vidThBytes, vidThImage } from './video/placeholder.ts'
import { VID_PREPARED, vidPrepare } from './video/prepare.ts'

/** Lists of numbers come from scripts that cannot hand over bytes. */
type Bytes = ArrayLike<number> | ArrayBuffer
const bytesOf = (given: Bytes): Uint8Array<ArrayBuffer> => new Uint8Array(given as ArrayBuffer)
const head = (given: Bytes): Uint8Array => bytesOf(given).subarray(0, VID_HEAD)

export const open = {
  stripMeta: (image: Bytes) => stripImageMeta(bytesOf(image)),
  stripMetaStrict: (image: Bytes) => stripImageMeta(bytesOf(image), { strict: true }) ?? null,
  isMetaFree: (image: Bytes) => isMetadataFree(bytesOf(image)),
  decodeDimsOk: (image: Bytes) => decodeDimsOk(bytesOf(image)),
  imgOrientation: (image: Bytes) => imgOrientation(bytesOf(image), imgKind(bytesOf(image))),
  imgAnimated: (image: Bytes) => imgAnimated(bytesOf(image), imgKind(bytesOf(image))),
  imgTamper: canvasTampered,

  vidClassify: (video: Bytes, type: string, name?: string) => vidClassify(head(video), type, name),
  async vidStrip(video: Bytes) {
    const stripped = await stripVideoMeta(bytesOf(video))
    if (!stripped.ok) return stripped
    const { kind, mime, video: picture, audio, info, removed, changed, out } = stripped
    return { ok: true, kind, mime, video: picture, audio, info, removed, changed, bytes: out }
  },
  vidFree: (video: Bytes) => isVideoMetadataFree(bytesOf(video)),
  async vidPrepare(video: Bytes, name = 'file', type = '') {
    const made = await vidPrepare(new File([bytesOf(video)], name, { type }), type)
    if (!made?.ok || !('file' in made)) return made
    const { file, mime, meta } = made
    return {
      ok: true, name: file.name, type: file.type, size: file.size, mime, meta, jpeg: VID_PREPARED.get(file)?.jpeg?.length ?? 0,
      bytes: new Uint8Array(await file.arrayBuffer()),
    }
  },
  vidPrepareFile: (file: File) => vidPrepare(file, file.type),
  vidTh(width: number, height: number, pixels: Bytes): string | null {
    try {
      return vidThB64(rgbaToThumbHash(width, height, bytesOf(pixels)))
    } catch {
      return null
    }
  },
  vidThDec(text: string) {
    const hash = vidThImage(text) && vidThBytes(text)
    if (!hash) return null
    const { w, h } = thumbHashToRGBA(hash)
    return { w, h }
  },
  vidThUrl: vidThImage,
  vidCodecBytes: (video: Bytes) => vidCodecInfo(bytesOf(video)),

  fileRisk: (name: string, start: Bytes | null) => fileRisk(name, start && bytesOf(start)),
}

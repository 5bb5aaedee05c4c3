/** Pictures and videos: what they are, and how they leave without what their camera wrote into them. */
export { plugMedia } from './ports.ts'

// Still pictures
export { isMetadataFree, stripImageMeta } from './image/strip.ts'
export { imgKind, isWalkable, type ImageKind } from './image/kind.ts'
export { imgAnimated } from './image/animation.ts'
export { imgOrientation } from './image/orientation.ts'
export { decodeDimsOk, imgDimsFromHeader, MAX_DECODE_MP, type Dims } from './image/dimensions.ts'
export { imageDims, isShowable, safeCreateImageBitmap } from './image/decode.ts'
export { compressImage, photoAsJpeg } from './image/compress.ts'
export { avcEncode, type AvcResult, type Square } from './image/avatar-encode.ts'
export { AV_MAX, AV_MIMES, avCheckImage, avSniff } from './image/avatar.ts'

// Drawing
export { avcFree, avcResample, avcToBlob, canvasTampered, contextOf, surface, type Context, type Surface } from './surface.ts'

// Videos
export { stripVideoMeta, isVideoMetadataFree } from './strip/strip.ts'
export { VID_PREPARED, vidPrepare } from './video/prepare.ts'
export { vidSniffMime } from './video/sniff.ts'
export { vidCodecInfo, vidCodecLabel, type VidCodecInfo } from './video/codec.ts'
export { vidDecodable, type Decodable, type DecoderQueries } from './video/decodable.ts'
export { vidIsVideo, vidSaveName } from './video/names.ts'
export { VID_TH_RE, vidThImage } from './video/placeholder.ts'

// Before a received file is saved
export { confirmFileRisk, imgSaveName } from './risk/gate.ts'

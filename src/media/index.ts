/** Pictures and videos: what they are, and how they leave without what their camera wrote into them. */
export { plugMedia, type MediaPorts } from './ports.ts'

// Still pictures
export { isMetadataFree, stripImageMeta, type StripOptions } from './image/strip.ts'
export { imgKind, type ImageKind } from './image/kind.ts'
export { decodeDimsOk, imgDimsFromHeader, MAX_DECODE_MP, type Dims } from './image/dimensions.ts'
export { imageDims, safeCreateImageBitmap } from './image/decode.ts'
export { compressImage, IMG_MAX_DIM, IMG_MIN_COMPRESS, IMG_Q, photoAsJpeg, type Redrawn } from './image/compress.ts'
export { avcEncode, type AvcResult, type Square } from './image/avatar-encode.ts'
export { AV_MAX, AV_MIMES, avCheckImage, avSniff, type AvatarMime } from './image/avatar.ts'

// Drawing
export { avcFree, avcResample, avcToBlob, canvasTampered, contextOf, surface, type Context, type Surface } from './surface.ts'

// Videos
export { stripVideoMeta, isVideoMetadataFree, type StripResult } from './strip/strip.ts'
export { VID_PREPARED, vidPrepare, vidPrepareBytes, type PreparedVideo, type Refused, type VideoMeta } from './video/prepare.ts'
export { vidClassify, vidLooksVideo, vidSniffMime, VID_HEAD, type VideoVerdict } from './video/classify.ts'
export { vidCodecInfo, vidCodecLabel, type VidCodecInfo } from './video/codec.ts'
export { vidDecodable, type Decodable, type DecoderQueries } from './video/decodable.ts'
export { vidBaseMime, vidCleanName, vidIsVideo, vidSaveName } from './video/names.ts'
export { VID_TH_RE, vidThB64, vidThBytes, vidThEncode, vidThImage } from './video/placeholder.ts'

// Before a received file is saved
export { confirmFileRisk, fileHeadBytes, fileRisk, fileRiskSender, fileSaveName, imgSaveName, type FileRisk } from './risk/gate.ts'

// The photo editor, without its screen
export { peIsBaked } from './editor/baked.ts'
export { peBake, peMakeFile, peStripForFile, peVerify, type ContextKind, type SendNotices } from './editor/bake.ts'
export { peComposite, peDrawPhotoLayer, peThumbFrom, type PhotoSource, type Pixelation } from './editor/composite.ts'
export { peDecode, peResampleOriented } from './editor/decode.ts'
export { cropOf, peAffine, peApplyM, peBlockOut, peInvertM, peMOut, peOutDims, type Affine } from './editor/geometry.ts'
export {
  canRedo, canUndo, historyMoved, peCommitOp, peCropLiveDiff, peLiveEdit, peNormRect, pePush, peSameOps, redoStep, undoStep,
} from './editor/history.ts'
export {
  PE_CAPTION_MAX, PE_COLOR_KEYS, PE_COLORS, PE_FONT, PE_HIST, PE_MAX_PHOTOS, PE_MAX_SRC, PE_MIN_CROP, PE_Q, PE_TEXT_MAX, PE_THUMB, PE_WORK_LONG,
  PE_ZMAX, type Preset, type Quality,
} from './editor/limits.ts'
export { peDrawAnnotations, peDrawArrow, peDrawText, peStrokePath } from './editor/marks.ts'
export {
  freePicture, peClampCrop, peClampText, peCropIsFull, peEdited, peErr, PeError, peL, peLineW, peMimeFor, peNewPhoto, peRelease,
  type EditOp, type PeErrorCode, type PePhoto, type PixelLayer, type Rect, type StrokeWidth,
} from './editor/photo.ts'
export { peBuildMask, pePixelatePreview, pePixLayer } from './editor/pixelate.ts'
export {
  closeSession, nextLoad, openSession, pe, peDirty, peIsOpen, peNewState, peSeq, type DrawTool, type EditorContext, type PeState,
} from './editor/session.ts'

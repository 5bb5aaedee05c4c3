/**
 * Videos: a tile in the conversation, and a stage in the viewer where they play. Read tile.view.ts, then
 * stage/stage.view.ts; slot.ts holds the one video that is decrypted.
 */
export { recKind, recKindChanged, toggleRecKind } from './round/kind.ts'
export { tileChanged } from './changes.ts'
export { vidSrcMsg, type VidSource } from './source.ts'
export { vidFmtDur } from './times.ts'

import { download } from '../../kit/index.view.ts'
import { fileSaveName } from './gate.ts'

/** Says of a video, or of something else, that this platform has no place to save it to. */
let refuse: ((isVideo: boolean) => void) | undefined
export function plugSaveRefusal(real: (isVideo: boolean) => void): void {
  refuse = real
}
export const canSave = (): boolean => !refuse

/** Asked before anything is decrypted for it. */
export function saveRefused(isVideo = false): boolean {
  refuse?.(isVideo)
  return !!refuse
}

/**
 * Hands a file to the device under exactly the name that was judged. The type is that of plain bytes: by any other a browser
 * would add an extension, and make a program of a file that had none.
 */
export function saveBytes(file: Blob, name: unknown): void {
  download(new Blob([file], { type: 'application/octet-stream' }), fileSaveName(name) || 'file')
}

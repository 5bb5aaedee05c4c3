/** A text as the squares of a QR code. The encoder is loaded when the first code is wanted. */
import type { ErrorCorrection } from 'qr'
import { sriImport } from '../base/verified.ts'

let encoder: typeof import('qr') | undefined
let loading: Promise<boolean> | undefined

/** True once codes can be made. A failed load is tried again by the next caller. */
export function ensureQR(): Promise<boolean> {
  if (encoder) return Promise.resolve(true)
  loading ??= sriImport(() => import('qr')).then((loaded) => {
    encoder = loaded
    return true
  }).catch(() => false).finally(() => { loading = undefined })
  return loading
}

/** How much of a code may be covered or torn: 30 %, 15 %, 7 %. */
export type Level = 'H' | 'M' | 'L'
const LEVELS: Record<Level, ErrorCorrection> = { H: 'high', M: 'medium', L: 'low' }

/** Rows of squares, true for a dark one. The white rim that scanners need is part of it. */
export type Squares = readonly (readonly boolean[])[]
export const RIM = 4

/** An address is written in letters that cost five and a half bits each; anything else takes eight. */
export const qrMode = (text: string): 'Alphanumeric' | 'Byte' => (/^[0-9A-Z $%*+\-./:]+$/.test(text) ? 'Alphanumeric' : 'Byte')

/** The code at the first of these levels that has room for the text; nothing when none has. */
export function qrSquares(text: string, levels: readonly Level[]): Squares | undefined {
  const encoding = qrMode(text) === 'Alphanumeric' ? 'alphanumeric' : 'byte'
  for (const level of levels) {
    try {
      return encoder?.encodeQR(text, 'raw', { ecc: LEVELS[level], encoding, border: RIM })
    } catch {
      // No room: the next level carries more.
    }
  }
  return undefined
}

/** Every frame of a stream has the same size: a camera holds on to it more steadily. Room for 666 bytes. */
const FRAME_VERSION = 20
const oneByteEach = (frame: string): Uint8Array => Uint8Array.from(frame, (character) => character.charCodeAt(0))

/** One frame of an optical stream: a text of which each character is one byte. Raises when it does not fit. */
export function frameSquares(frame: string): Squares {
  if (!encoder) throw new Error('qr: not loaded')
  return encoder.encodeQR(frame, 'raw', { ecc: 'medium', encoding: 'byte', version: FRAME_VERSION, textEncoder: oneByteEach, border: RIM })
}

/** Frames inside a Noise message: a 4-byte id, then a request or an answer, then zeros up to a size that hides its length. */
import { u32le } from '../base/bytes.ts'
import type { Request } from './requests.ts'

export const ID_SIZE = 4
/** The most plaintext that one Noise message carries: 65,535 bytes less its tag. */
export const MAX_PLAINTEXT = 65_519

export const PAD_B: readonly number[] = [512, 2048, 8192, 16384, MAX_PLAINTEXT]
/** For what wraps other requests (30, 31 and 34): a full chunk of a file fits the class that is added. */
export const PAD_V2: readonly number[] = [512, 2048, 8192, 16384, 60016, MAX_PLAINTEXT]
export const PAD_CALL: readonly number[] = [96, 128, 136, 160, 176, 256]

/** In `padTo`: the answer must stay in the class asked for. `|` makes it negative: follow it with `>>> 0`. */
export const PAD_HOLD = 0x80000000

/**
 * In `padTo`, with PAD_HOLD: which piece of an envelope too big for the class the answer shall carry. Five bits from bit
 * 16 on hold the slot and one, so that 0 asks for none; 31 leaves the choice to the relay. Six bits follow for the piece.
 */
export const pieceSelector = (slot: number, index: number): number => (slot < 0 ? 31 : (slot + 1) | ((index & 63) << 5)) << 16

/** The first size that holds `length` bytes; above the last one they travel as they are. */
export const sizeClass = (length: number, sizes: readonly number[]): number => sizes.find((size) => size >= length) ?? length

/** The sizes of a request, chosen by its first byte and never by its length. */
export const requestSizes = (variant: number): readonly number[] =>
  variant === 30 || variant === 31 || variant === 34 ? PAD_V2 : PAD_B

/**
 * The size in which an answer of `length` bytes travels. The low half of `padTo` asks for one byte more than itself, so
 * that every request can name every class.
 */
export function answerSize(request: Request, length: number): number {
  const asked = request.kind === 'Mail' ? request.mail : request
  const padTo = ('padTo' in asked && asked.padTo) || 0
  const least = padTo & 0xffff ? Math.min((padTo & 0xffff) + 1, MAX_PLAINTEXT - ID_SIZE) : 0
  const wraps = request.kind === 'Names' || request.kind === 'Stem' || request.kind === 'Mail'
  // A poll of mail looks like a poll of the first form, its answer too.
  const sizes = wraps && asked.kind !== 'Fetch' ? PAD_V2 : PAD_B
  return sizeClass(ID_SIZE + Math.max(length, least), sizes)
}

export function frame(id: number, body: Uint8Array, size: number): Uint8Array {
  const out = new Uint8Array(Math.max(size, ID_SIZE + body.length))
  out.set(u32le(id))
  out.set(body, ID_SIZE)
  return out
}

const ACKNOWLEDGING = new Map([[22, 32], [9, 33]])

/**
 * A fetch that also says up to which request id every answer has arrived, in its low 16 bits. The relay lets go of what
 * those answers carried, and hands the rest out again if the connection dies. Nothing for any other request.
 */
export function ackForm(request: Uint8Array, receivedUpTo: number): Uint8Array | undefined {
  const variant = ACKNOWLEDGING.get(request[0]!)
  if (!variant) return undefined
  const out = new Uint8Array(request.length + 2)
  out.set([variant, receivedUpTo & 0xff, (receivedUpTo >>> 8) & 0xff])
  out.set(request.subarray(1), 3)
  return out
}

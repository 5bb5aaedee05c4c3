/**
 * The inner state's text in pieces. Nearly all of an account is messages that no save changes: they are kept encoded, so that
 * a save neither builds nor encodes them again, and two states compare by their pieces.
 */
import { dec } from '../../base/bytes.ts'

/** Encoded pieces are shared between saves and never changed. */
export type Piece = string | Uint8Array

/** An object of members that are JSON already. */
export function objectPieces(members: readonly (readonly [string, string | readonly Piece[] | undefined])[]): Piece[] {
  const pieces: Piece[] = ['{']
  for (const [name, json] of members) {
    if (json === undefined) continue
    pieces.push(`${pieces.length > 1 ? ',' : ''}${JSON.stringify(name)}:`)
    if (typeof json === 'string') pieces.push(json)
    else pieces.push(...json)
  }
  pieces.push('}')
  return pieces
}

export const piecesText = (pieces: readonly Piece[]): string => pieces.map((piece) => (typeof piece === 'string' ? piece : dec(piece))).join('')

export const samePieces = (a: readonly Piece[], b: readonly Piece[]): boolean =>
  a.length === b.length && a.every((piece, at) => piece === b[at])

/** Room that surely suffices for the encoded pieces. */
export const roomFor = (pieces: readonly Piece[]): number =>
  pieces.reduce((sum, piece) => sum + piece.length * (typeof piece === 'string' ? 3 : 1), 0)

const encoder = new TextEncoder()

/** The encoded pieces, at the start of the given room. */
export function encodePieces(pieces: readonly Piece[], room: Uint8Array): Uint8Array {
  let end = 0
  for (const piece of pieces) {
    if (typeof piece === 'string') {
      end += encoder.encodeInto(piece, room.subarray(end)).written
    } else {
      room.set(piece, end)
      end += piece.length
    }
  }
  return room.subarray(0, end)
}

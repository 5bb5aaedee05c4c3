/**
 * The inner state's text in pieces. Nearly all of an account is messages that no save changes: they are kept encoded, so that
 * a save neither builds nor encodes them again, and two states compare by their pieces.
 */
import { dec } from '../../base/bytes.ts'
import type { Piece } from '../../base/pieces.ts'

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

/**
 * The inner state's text in pieces. Nearly all of an account is messages that no save changes: they are kept encoded, so that
 * a save neither builds nor encodes them again, and two states compare by their pieces.
 */
import { dec } from '../../base/bytes.ts'
import type { Piece } from '../../base/pieces.ts'

/** An object of members that are JSON already. `gap` stands before each of them and behind the last. */
export function objectPieces(members: readonly (readonly [string, string | readonly Piece[] | undefined])[], gap = ''): Piece[] {
  const pieces: Piece[] = ['{']
  for (const [name, json] of members) {
    if (json === undefined) continue
    pieces.push(`${pieces.length > 1 ? ',' : ''}${gap}${JSON.stringify(name)}:`)
    if (typeof json === 'string') pieces.push(json)
    else pieces.push(...json)
  }
  pieces.push(pieces.length > 1 ? `${gap}}` : '}')
  return pieces
}

/** Between the people of an account: JSON lets it stand there, and nowhere within a text. */
export const LINE = '\n'
const [LINE_BYTE, COMMA] = [10, 44]

/**
 * The inner state from its text. People, who are most of it, are read line by line: engines take a third less time for that than for
 * megabytes in one go. Records of older builds have no lines.
 */
export function parseInner(text: string | Uint8Array): unknown {
  if (typeof text === 'string') return JSON.parse(text)
  try {
    return parseLines(text)
  } catch {
    // Lines that are missing or stand elsewhere are no fault, and what is one raises here as well.
    return JSON.parse(dec(text))
  }
}

function parseLines(text: Uint8Array): unknown {
  const [first, last] = [text.indexOf(LINE_BYTE), text.lastIndexOf(LINE_BYTE)]
  const before = dec(text.subarray(0, Math.max(first, 0)))
  if (!before.endsWith('"contacts":{')) throw new Error('no lines')
  const inner = JSON.parse(before + dec(text.subarray(last + 1))) as { contacts: object }
  const people: [string, unknown][] = []
  for (let at = first + 1, end: number; at <= last; at = end + 1) {
    end = text.indexOf(LINE_BYTE, at)
    people.push(...Object.entries(JSON.parse(`{${dec(text.subarray(at, text[end - 1] === COMMA ? end - 1 : end))}}`) as object))
  }
  inner.contacts = Object.fromEntries(people)
  return inner
}

export const piecesText = (pieces: readonly Piece[]): string => pieces.map((piece) => (typeof piece === 'string' ? piece : dec(piece))).join('')

export const samePieces = (a: readonly Piece[], b: readonly Piece[]): boolean =>
  a.length === b.length && a.every((piece, at) => piece === b[at])

/** Answers that fit no cell: their beginning comes first, and the same relay gives the rest piece by piece. */
import { bytesEq, gConcat } from '../base/bytes.ts'
import { decode, encode } from '../wire/index.ts'
import { ANSWER_SIZES, longAnswer, MAX_ANSWER, PIECE, piece, query } from '../wire/names/index.ts'
import { digest } from './hashes.ts'
import { demand } from './refusal.ts'

const LOOKUP = 0x01
const FORM = 2
const MOST_PIECES = 96
/** Of the largest class, behind the length of what is in it. */
const ROOM = ANSWER_SIZES[2] - 4

export const fitsCell = (answer: Uint8Array): boolean => answer.length <= ROOM
export const answerId = (answer: Uint8Array): Uint8Array => digest('answer', answer)

export const beginningOf = (answer: Uint8Array, id: Uint8Array): Uint8Array =>
  encode(longAnswer, { form: undefined, id, size: answer.length, bytes: answer.subarray(0, PIECE) })
export const pieceOf = (answer: Uint8Array, from: number): Uint8Array => encode(piece, { form: undefined, bytes: answer.subarray(from, from + PIECE) })

/** The whole answer to `asked`. `ask` puts a further question to whoever gave its beginning. Raises where the pieces are not those of one answer. */
export async function wholeAnswer(asked: Uint8Array, answer: Uint8Array, ask: (next: Uint8Array) => Promise<Uint8Array>): Promise<Uint8Array> {
  // Nothing else is ever so long.
  if (asked[0] !== LOOKUP || answer[0] !== FORM) return answer
  const { id, size, bytes } = decode(longAnswer, answer)
  demand(size <= MAX_ANSWER, 'parts', 'Size')
  const pieces = [bytes]
  let have = bytes.length
  while (have < size) {
    // A refusal is none: the relay let go of the answer.
    const { bytes: more } = decode(piece, await ask(encode(query, { kind: 'Piece', id, from: have })))
    demand(more.length > 0 && pieces.length < MOST_PIECES, 'parts', 'Empty')
    pieces.push(more)
    have += more.length
  }
  const whole = gConcat(...pieces)
  demand(whole.length === size && bytesEq(answerId(whole), id), 'parts', 'Id')
  return whole
}

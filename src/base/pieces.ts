/**
 * A long text in pieces, of which hardly any changes from one time to the next. Told to another thread, only those travel
 * that the last text did not have: both sides remember the pieces of the last one, and nothing older.
 */
import { enc } from './bytes.ts'

/** Encoded pieces are shared between texts and never changed in place. */
export type Piece = string | Uint8Array

const encoder = new TextEncoder()
let room = new Uint8Array(0)

/** Lends the whole text, encoded, and wipes it afterwards. One buffer serves every call: megabytes of new memory are slow. */
export function withWhole<T>(pieces: readonly Piece[], use: (whole: Uint8Array) => T): T {
  const most = roomFor(pieces)
  if (room.length < most) room = new Uint8Array(Math.ceil(most * 1.25))
  const whole = encodePieces(pieces, room)
  try {
    return use(whole)
  } finally {
    whole.fill(0)
  }
}

/** Room that surely suffices for the encoded pieces. */
export const roomFor = (pieces: readonly Piece[]): number =>
  pieces.reduce((sum, piece) => sum + piece.length * (typeof piece === 'string' ? 3 : 1), 0)

function encodePieces(pieces: readonly Piece[], into: Uint8Array<ArrayBuffer>): Uint8Array<ArrayBuffer> {
  let end = 0
  for (const piece of pieces) {
    if (typeof piece === 'string') {
      end += encoder.encodeInto(piece, into.subarray(end)).written
    } else {
      into.set(piece, end)
      end += piece.length
    }
  }
  return into.subarray(0, end)
}

/** A text for somebody who has the one before. */
export interface Retold {
  /** Where the last text had this piece, or `~length` of the next one in `fresh`. */
  places: Int32Array<ArrayBuffer>
  fresh: Uint8Array<ArrayBuffer>
}

export class Teller {
  #last = new Map<Piece, number>()

  tell(pieces: readonly Piece[]): Retold {
    const now = new Map<Piece, number>()
    const fresh: Uint8Array[] = []
    const places = Int32Array.from(pieces, (piece, at) => {
      now.set(piece, at)
      const known = this.#last.get(piece)
      if (known !== undefined) return known
      const bytes = typeof piece === 'string' ? enc(piece) : piece
      fresh.push(bytes)
      return ~bytes.length
    })
    this.#last = now
    return { places, fresh: encodePieces(fresh, new Uint8Array(roomFor(fresh))) }
  }
}

export class Listener {
  #last: Uint8Array[] = []

  hear({ places, fresh }: Retold): readonly Uint8Array[] {
    let taken = 0
    this.#last = Array.from(places, (place) => (place < 0 ? fresh.slice(taken, (taken += ~place)) : this.#last[place]!))
    return this.#last
  }
}

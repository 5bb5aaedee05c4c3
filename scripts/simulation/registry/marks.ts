/** Cheap marks in the place of signatures: a liar of the play never asks for the mark of somebody else. */
import type { Pen } from '../../../relay/names/agree.ts'

const SIZE = 8
const WORDS = { propose: 1, vote: 2, seal: 3 }

/**
 * The id's first 8 bytes with key, word and slot mixed in by XOR. Slots count in steps of 5, low
 * byte first: 1285 makes 257, so byte 5 is mixed with 1 and byte 6 with 1.
 */
function mark(key: Uint8Array, word: keyof typeof WORDS, id: Uint8Array, slot = 0): Uint8Array {
  const out = id.slice(0, SIZE)
  for (let i = 0; i < 4; i++) out[i]! ^= key[i]!
  out[4]! ^= WORDS[word]
  out[5]! ^= slot / 5
  out[6]! ^= slot / 1280
  return out
}
const isSame = (a: Uint8Array, b: Uint8Array, from = 0): boolean => a.every((byte, i) => byte === b[from + i])

export const penOf = (own: Uint8Array): Pen => ({
  sign: (word, id, slot) => mark(own, word, id, slot),
  isSigned: (key, signature, word, id, slot) => isSame(mark(key, word, id, slot), signature),
  // A bitmap of the rows, highest bit first, then a mark for each set bit in row order. Of four
  // equal weights of 1000 three suffice: 300000 exceeds 268000.
  isCertified(rows, id, certificate) {
    let at = Math.ceil(rows.length / 8)
    let weight = 0
    let all = 0
    for (const [i, row] of rows.entries()) {
      all += row.weight
      if (!(certificate[i >> 3]! & (0x80 >> (i & 7)))) continue
      if (!isSame(mark(row.voteKey, 'seal', id), certificate, at)) return false
      at += SIZE
      weight += row.weight
    }
    return weight * 100 > all * 67
  },
})

/*
 * Follows notes from payer to owner, and codes from writing to reading. Fixed seeds make the
 * purses repeatable; the tests then swap the reader, the commitment or the sealed words, and
 * expect undefined where these disagree. Bad codes must raise the reason that fits them.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import { enc } from '../../base/bytes.ts'
import { aeadSeal, coreInit } from '../../core/index.ts'
import { digest } from '../hashes.ts'
import { checkDigits, codeKind, readCode, writeCode } from './codes.ts'
import { grouped } from '../codes.ts'
import { isMarked, markOf, openNote, payTo, publicAddress, publicNote, purse, readPublic } from './notes.ts'

beforeAll(() => coreInit())
const seed = (byte: number) => new Uint8Array(32).fill(byte)

describe('a note', () => {
  test('is found and opened by its owner, and tells strangers nothing', () => {
    const [anna, boris] = [purse(seed(1)), purse(seed(2))]
    const { commitment, sealed } = payTo(anna, 1_500_000, enc('for the boat'))
    expect([anna, boris].map((one) => isMarked(sealed, markOf(one, commitment)))).toEqual([true, false])
    expect(openNote(anna, commitment, sealed)).toMatchObject({ v: 1_500_000, memo: enc('for the boat') })
    expect(openNote(boris, commitment, sealed)).toBeUndefined()
    // One byte of kind, 8 of mark, 97 of content (8 for the amount, 1 for the length, 88 for the
    // memo) and 16 of the seal's tag.
    expect(sealed.length).toBe(122)
  })

  test('is no other when its words lie beside another commitment', () => {
    const anna = purse(seed(1))
    const [small, large] = [1, 2].map((v) => payTo(anna, v, enc('')))
    // The commitment goes into the key, so the words of the small note do not even open here.
    expect(openNote(anna, large!.commitment, small!.sealed)).toBeUndefined()
  })

  test('that relays made is believed only for what it commits to', () => {
    const { address } = publicAddress(seed(3))
    const { commitment, sealed } = publicNote(5, address)
    expect(readPublic(commitment, sealed)).toEqual({ v: 5, address })
    expect(readPublic(publicNote(6, address).commitment, sealed)).toBeUndefined()
  })

  test('stops no wallet with words that say nothing: anybody who pays can write them', () => {
    const anna = purse(seed(1))
    const { commitment } = payTo(anna, 1, enc(''))
    const key = digest('note key', anna.view, anna.owner, commitment)
    // Made with the right key, so the words open; but they claim a memo of 255 bytes and an amount
    // of 2^64 - 1, and reading them must end in undefined, not raise.
    const bent = aeadSeal(key, new Uint8Array(12), new Uint8Array(97).fill(255))
    expect(openNote(anna, commitment, Uint8Array.from([2, ...markOf(anna, commitment), ...bent]))).toBeUndefined()
    expect(readPublic(commitment, Uint8Array.from([1, ...new Uint8Array(121).fill(255)]))).toBeUndefined()
  })
})

describe('a code', () => {
  const value = { owner: seed(7), view: seed(8).slice(0, 16) }
  test('reads as people type it', () => {
    const code = writeCode('A', value)
    // Zeros turn into o and ones into l, as people misread them; the 1 in the opening zv1 is put
    // back.
    const typed = grouped(code).toLowerCase().replace(/0/g, 'o').replace(/1(?!a-)/g, 'l').replace(/^zvl/, 'zv1')
    expect(readCode('A', ` ${typed} `)).toEqual(value)
    expect(code.length).toBeLessThan(200)
    expect(checkDigits(value)).toMatch(/^\d{20}$/)
  })

  test('is refused with the reason that a person can be told', () => {
    const gift = writeCode('B', { seed: seed(9), v: 5 })
    // Differs from the character it replaces, so the code keeps its length and only the checksum
    // gives it away.
    const one = gift.at(-2) === '0' ? '1' : '0'
    const why = (read: () => unknown) => {
      try {
        read()
        return 'taken'
      } catch (error) {
        return (error as Error).message
      }
    }
    expect([
      why(() => codeKind(`${gift.slice(0, -2)}${one}${gift.at(-1)}`)), why(() => codeKind(gift.slice(0, -4))), why(() => codeKind('hello')),
      why(() => codeKind(`${gift.slice(0, 9)}!${gift.slice(10)}`)), why(() => readCode('A', gift)),
    ]).toEqual(['code:Checksum', 'code:Length', 'code:Prefix', 'code:Chars', 'wallet:GiftCode'])
  })
})

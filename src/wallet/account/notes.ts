/** An account's own keys and notes, and which of them a spend takes. */
import { gConcat, hex, unhex } from '../../base/bytes.ts'
import { randomBytes } from '../../core/index.ts'
import { derive, publicAddress, purse, type Purse } from '../../registry/money/index.ts'
import { encode } from '../../wire/index.ts'
import { n32 } from '../../wire/names/index.ts'

/** Where money of an account may lie. Each has keys of its own, by a number where there are many. */
export type Pocket = 'receive' | 'change' | 'gift' | 'refund' | 'reward'

export interface OwnNote {
  index: number
  v: number
  nk: Uint8Array
  rho: Uint8Array
  nullifier: string
  pocket: Pocket | 'voucher'
  /** Of the pocket's keys. */
  tag: string
  memo?: string
}

/** Which of a pocket's keys: a number, or the words that the key of a voucher follows from. */
export type At = number | string

export class Keys {
  readonly #purses = new Map<string, Purse>()
  readonly #addresses = new Map<string, ReturnType<typeof publicAddress>>()

  constructor(private readonly master: Uint8Array, private readonly chain: Uint8Array) {}

  seed(pocket: Pocket, at: At = 0): Uint8Array {
    return derive(this.master, this.chain, pocket, typeof at === 'number' ? encode(n32, at) : unhex(at))
  }

  purse(pocket: 'receive' | 'change' | 'gift', at: At = 0): Purse {
    const tag = tagOf(pocket, at)
    const known = this.#purses.get(tag) ?? purse(this.seed(pocket, at))
    this.#purses.set(tag, known)
    return known
  }

  address(pocket: 'refund' | 'reward', number: number): ReturnType<typeof publicAddress> {
    const tag = tagOf(pocket, number)
    const known = this.#addresses.get(tag) ?? publicAddress(this.seed(pocket, number))
    this.#addresses.set(tag, known)
    return known
  }

  wipe(): void {
    this.master.fill(0)
    for (const { nk } of [...this.#purses.values(), ...this.#addresses.values()]) nk.fill(0)
    this.#purses.clear()
    this.#addresses.clear()
  }
}

const WORDS_SIZE = 36
/**
 * Of a payment that makes a voucher: its change carries them, so a restored account finds each voucher beside a note of its own.
 * They begin with the place of the first note that pays. That is spent once, so of what two devices give away at one moment no two
 * vouchers have one key; and chance keeps a new one from having that of one that never arrived.
 */
export const voucherWords = (first: OwnNote): Uint8Array => gConcat(encode(n32, first.index), randomBytes(WORDS_SIZE - n32.least))
export const isVoucherWords = (memo: Uint8Array | undefined): memo is Uint8Array => memo?.length === WORDS_SIZE

export const tagOf = (pocket: Pocket, at: At): string => `${pocket} ${at}`
export function readTag(tag: string): { pocket: Pocket; at: At } {
  const [pocket, at] = tag.split(' ')
  return { pocket: pocket as Pocket, at: at!.length === 2 * WORDS_SIZE ? at! : Number(at) }
}

/** A payment takes two notes at most: the smallest that is enough, or the pair that leaves least over. */
export function choose(notes: readonly OwnNote[], need: number): OwnNote[] | undefined {
  const sorted = [...notes].sort((a, b) => a.v - b.v)
  const one = sorted.find(({ v }) => v >= need)
  if (one) return [one]
  let best: OwnNote[] | undefined
  for (let low = 0, high = sorted.length - 1; low < high;) {
    const sum = sorted[low]!.v + sorted[high]!.v
    if (sum < need) low++
    else {
      if (!best || sum < best[0]!.v + best[1]!.v) best = [sorted[low]!, sorted[high]!]
      high--
    }
  }
  return best
}

/** What two notes can pay at once. */
export const reach = (notes: readonly OwnNote[]): number =>
  [...notes].sort((a, b) => b.v - a.v).slice(0, 2).reduce((sum, { v }) => sum + v, 0)

export const goalOf = (nullifiers: readonly string[]): string => hex(gConcat(...nullifiers.map((one) => Uint8Array.from(one.match(/../g)!, (pair) => parseInt(pair, 16)))).subarray(0, 8))

/*
 * Holds the field's hash to fixed results, then runs the payment circuit on payments that must
 * pass and on others that must not. A case names only what differs from an honest payment of A and
 * B; from it `holds` builds the log, the private notes and the public numbers outside the circuit,
 * and lets the circuit's rules judge them without making a proof. The library is loaded once,
 * before the cases run.
 */
import type { Bool, Field } from 'o1js'
import { beforeAll, describe, expect, test } from 'vitest'
import { loadLibrary } from '../../../relay/names/money/prover.fixture.ts'
import { circuit, type Made, type Spent } from './circuit.ts'
import { address, commitment, node, nullifier, owner, poseidon } from './field.ts'

type Library = typeof import('o1js')

const V = 1_000_000n
const REAL = 1n << 32n
/**
 * 33 entries: a free leaf is 0, the next levels join the last entry with itself, and EMPTY[32] is
 * the root of a log without leaves.
 */
const EMPTY = Array.from({ length: 32 }).reduce<bigint[]>((levels) => [...levels, node(levels.at(-1)!, levels.at(-1)!)], [0n])
const digits = (number: bigint) => number.toString(16).padStart(64, '0')

test('the hash gives what the library that proves gives', () => {
  expect([owner(1n), address(2n, 3n), commitment(4n, 5n), nullifier(6n, 7n, 8n), node(9n, 10n), EMPTY[32]!].map(digits)).toEqual([
    '1eb41f0b1dcd71185f26d0b32331aaa54434db27aa27dcb2bf2876a183014945',
    '153b51572b58bdeaf5cdc34a05c39d42a02c7234142781636594dce08b4d6362',
    '13d3a0957240bbb1fcb13604d7d12e851d896833fee69946872b0d68f48e22f3',
    '333aabfad56a28cdeae3832f6e32ffa6e67bfea5809075e6d75b79afb8351c47',
    '18504a6d149af5aa8f902c6d05e179d48b233e5f8f8817f434c44cb88cbb5731',
    '21afce36daa1a2d67391072035f4555a85aea7197e5830b128f121aa382770cd',
  ])
})

interface Note {
  v: bigint
  nk: bigint
  rho: bigint
  at: number
  /** What the note claims to be: 1 in the log, 0 a dummy. */
  real?: bigint
}
const A: Note = { v: 30n * V, nk: 101n, rho: 201n, at: 2 }
const B: Note = { v: 12n * V, nk: 102n, rho: 202n, at: 5 }
/**
 * Its commitment is not in LOG, so its path leads to another root; payments with it pass only
 * while the circuit overlooks that for a dummy.
 */
const DUMMY: Note = { v: 0n, nk: 5n, rho: 6n, at: 0, real: 0n }
const noteOf = ({ v, nk, rho }: Note) => commitment(v, address(owner(nk), rho))
const LOG = [11n, 12n, noteOf(A), 13n, 14n, noteOf(B), 15n]

interface Case {
  log?: readonly bigint[]
  first?: Note
  second?: Note
  /** Amounts of the two new notes, and what leaves. */
  made?: readonly [bigint, bigint]
  out?: bigint
  shown?: Partial<Record<'root' | 'nf2' | 'c1', bigint>>
}

/**
 * 30 and 12 million come in; 25,000,000, 16,990,000 and the fee of 10,000 go out: 42 million on
 * both sides.
 */
const MADE: readonly [bigint, bigint] = [25n * V, 16_990_000n]
/**
 * Beside a dummy, 30 million splits into 25,000,000, 4,990,000 and the fee. The doubled note
 * brings 60 million, and its places 2 and 3 give two nullifiers; the two dummies differ in rho for
 * the same reason.
 */
const ACCEPTED: Record<string, Case> = {
  'two notes into two others and a fee': {},
  'one note, beside a dummy': { second: DUMMY, made: [25n * V, 4_990_000n] },
  'a note that stands in the log twice': { log: [11n, 12n, noteOf(A), noteOf(A), 14n], second: { ...A, at: 3 }, made: [25n * V, 34_990_000n] },
  'two dummies that move nothing': { first: DUMMY, second: { ...DUMMY, rho: 7n }, made: [0n, 0n], out: 0n },
}
/**
 * Apart from the first case the amounts still balance, so the sum alone refuses none of the
 * others: beside -1, the second new note is 42,000,001 less the fee.
 */
const REFUSED: Record<string, Case> = {
  'one more than came in': { made: [MADE[0] + 1n, MADE[1]] },
  'less than nothing': { made: [-1n, 42n * V + 1n - 10_000n] },
  'more than 64 bits': { made: [1n << 64n, 42n * V - 10_000n - (1n << 64n)] },
  'a fee below nothing': { out: -5n * V, made: [30n * V, 17n * V] },
  'a dummy that is worth something': { second: { ...DUMMY, v: 12n * V } },
  'a real note as a dummy': { second: { ...B, real: 0n } },
  'a note neither real nor not': { second: { ...B, real: 2n } },
  'a note without its value': { second: { ...B, v: 0n }, made: [25n * V, 4_990_000n] },
  "a stranger's note": { second: { ...B, nk: 5n } },
  'one note twice': { second: A, made: [25n * V, 34_990_000n] },
  'a note at the place of another': { second: { ...B, at: 4 } },
  'more than the note holds': { first: { ...A, v: 31n * V }, made: [26n * V, MADE[1]] },
  'another log': { shown: { root: 1n } },
  'another nullifier': { shown: { nf2: 1n } },
  'another new note': { shown: { c1: 1n } },
}

describe('a payment', () => {
  let library: Library
  beforeAll(async () => {
    library = await loadLibrary()
  })

  const holds = async (one: Case): Promise<boolean> => {
    const { Field, Provable } = library
    const { rules, publicInput, spent, made } = circuit(library)
    const { log = LOG, first = A, second = B, out = 10_000n, shown } = one
    const path = pathsOf(log)
    // The place goes in as 32 bits, lowest first, and whether the note is real as the 33rd.
    const notes = [first, second].map(({ real = 1n, ...note }): Spent => ({
      v: Field(note.v), nk: Field(note.nk), rho: Field(note.rho), path: path(note.at).map((beside) => Field(beside)),
      bits: [...Array.from({ length: 32 }, (_, i) => BigInt((note.at >> i) & 1)), real].map((bit) => bitOf(library, bit)),
    }))
    // Uses the case's own flag, so a false claim agrees with its nullifier and must fail by
    // another rule: B has place 5 as a dummy, 5 + 2^32 as a real note.
    const spentNumbers = [first, second].map(({ nk, rho, at, real = 1n }) => nullifier(nk, rho, BigInt(at) + real * REAL))
    // A negative amount wraps in the field, -1 to ORDER - 1, and its commitment below is made from
    // the wrapped value.
    const results = (one.made ?? MADE).map((v, i): Made => ({ v: Field(v), a: Field(address(owner([901n, 103n][i]!), [301n, 203n][i]!)) }))
    const numbers = {
      root: path.root, nf1: spentNumbers[0]!, nf2: spentNumbers[1]!, c1: 0n, c2: 0n, out, ctx: 777n,
      ...Object.fromEntries(results.map(({ v, a }, i) => [`c${i + 1}`, commitment(v.toBigInt(), a.toBigInt())])), ...shown,
    }
    const pub = Object.fromEntries(Object.entries(numbers).map(([name, number]) => [name, Field(number)])) as Record<keyof typeof numbers, Field>
    try {
      await Provable.runAndCheck(() => {
        const witness = <T>(type: unknown, value: T) => Provable.witness(type as never, () => value as never) as T
        rules(witness(publicInput, pub), witness(spent, notes[0]!), witness(spent, notes[1]!), witness(made, results[0]!), witness(made, results[1]!))
      })
      return true
    } catch {
      return false
    }
  }

  test.each(Object.entries(ACCEPTED))('moves %s', async (_name, one) => expect(await holds(one)).toBe(true))
  test.each(Object.entries(REFUSED))('never moves %s', async (_name, one) => expect(await holds(one)).toBe(false))
})

/**
 * `Bool` takes only true or false, so a 2 has to go in unchecked for the circuit to meet it.
 */
function bitOf({ Bool, Field }: Library, bit: bigint): Bool {
  return bit < 2n ? Bool(bit === 1n) : Bool.Unsafe.fromField(Field(bit))
}

/** Hashes beside the way from a leaf to the root of a log with 2^32 places. */
function pathsOf(log: readonly bigint[]): ((at: number) => bigint[]) & { root: bigint } {
  const levels = [log]
  for (let level = 0; level < 32; level++) {
    const below = levels[level]!
    levels.push(Array.from({ length: Math.ceil(below.length / 2) }, (_, i) => poseidon([below[2 * i]!, below[2 * i + 1] ?? EMPTY[level]!])))
  }
  // Flipping the lowest bit gives the neighbour: place 5 takes index 4, then 3, then 0; from level
  // 3 on LOG has none there, and empty trees stand in.
  const path = (at: number) => EMPTY.slice(0, 32).map((empty, level) => levels[level]![(at >> level) ^ 1] ?? empty)
  return Object.assign(path, { root: levels[32]![0]! })
}

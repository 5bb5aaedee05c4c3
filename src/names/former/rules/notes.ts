/**
 * Vouchers of the first registry. Each is a note of two secrets, worth one name. The registry lists what they are known by, and what
 * they leave behind when spent; only whoever has the secrets can tell that the two belong together.
 */
import { bytesEq, NOTHING, u64be } from '../../../base/bytes.ts'
import { hkdfSha256 } from '../../../core/index.ts'
import { digest, Refusal } from '../../../registry/index.ts'
import { encode, fixed, record } from '../../../wire/index.ts'
import { decodeWhole, hash, n32 } from '../../../wire/names/index.ts'
import { climb, LEVELS, pathFrom, rootOver } from './trees.ts'

export interface Note {
  /** The secrets: whoever has both can spend it. */
  nk: Uint8Array
  rk: Uint8Array
  /** Listed when the note is made, and when it is spent. */
  commitment: Uint8Array
  nullifier: Uint8Array
}

export const noteOf = (nk: Uint8Array, rk: Uint8Array): Note =>
  ({ nk, rk, commitment: digest('first/note', digest('first/nk', nk), rk), nullifier: digest('first/spent', nk) })

/** The account's own notes, one for each number: a restored device finds them again. */
export function ownNote(master: Uint8Array, number: number): Note {
  const both = hkdfSha256(master, digest('first/notes'), u64be(number), 64)
  const note = noteOf(both.slice(0, 32), both.slice(32))
  both.fill(0)
  return note
}
export function wipeNote({ nk, rk }: Pick<Note, 'nk' | 'rk'>): void {
  nk.fill(0)
  rk.fill(0)
}
/** Without a secret, for a search. */
export function ownCommitments(master: Uint8Array, from: number, count: number): Uint8Array[] {
  return Array.from({ length: count }, (_, i) => {
    const note = ownNote(master, from + i)
    wipeNote(note)
    return note.commitment
  })
}

/** A coin that somebody minted, by its key. It becomes a note of its holder. */
export const coinOf = (key: Uint8Array): Uint8Array => digest('first/coin', key)
/** Binds a coin to the note that it becomes, before anybody may know which. */
export const conversionOf = (key: Uint8Array, commitment: Uint8Array, sigma: Uint8Array): Uint8Array =>
  digest('first/convert', key, commitment, sigma)

// ── Spending ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** What a note is spent on. No spend can be moved to another purpose. */
export const PURPOSE = { claim: 1, perpetuate: 2, refresh: 3 } as const
export type Purpose = (typeof PURPOSE)[keyof typeof PURPOSE]
export const contextOf = (purpose: Purpose, what: Uint8Array, owner: Uint8Array = NOTHING): Uint8Array =>
  digest('first/context', Uint8Array.of(purpose), what, owner)

/** A proof that shows everything: for test networks, whose notes are worth nothing. */
export const TRANSPARENT = 0xf0

export interface Statement {
  root: Uint8Array
  height: number
  nullifier: Uint8Array
  context: Uint8Array
}
const bindingOf = ({ root, height, nullifier, context }: Statement): Uint8Array => digest('first/binding', root, u64be(height), nullifier, context)

const shown = record({ binding: hash, nk: hash, rk: hash, at: n32, path: fixed(LEVELS * 32) })

/** `notes`: all that the registry lists at this block. */
export function proveOpenly(statement: Statement, note: Pick<Note, 'nk' | 'rk' | 'commitment'>, notes: readonly Uint8Array[]): Uint8Array {
  const at = notes.findIndex((leaf) => bytesEq(leaf, note.commitment))
  if (at < 0 || !bytesEq(rootOver(notes), statement.root)) throw new Refusal('note', 'NotListed')
  return encode(shown, { binding: bindingOf(statement), nk: note.nk, rk: note.rk, at, path: pathFrom(notes, 0, at) })
}

export function isProven(statement: Statement, proof: Uint8Array): boolean {
  try {
    const { binding, nk, rk, at, path } = decodeWhole(shown, proof)
    const { commitment, nullifier } = noteOf(nk, rk)
    return bytesEq(binding, bindingOf(statement)) && bytesEq(nullifier, statement.nullifier) && bytesEq(climb(commitment, at, path), statement.root)
  } catch {
    return false
  }
}

export const proofHash = (proof: Uint8Array): Uint8Array => digest('first/proof', proof)
/** What the work for a spend is done over: the payer works before any relay checks the proof. */
export const spendKey = (purpose: Purpose, { context, nullifier, height }: Statement, proof: Uint8Array): Uint8Array =>
  digest('first/pay', Uint8Array.of(purpose), context, nullifier, proofHash(proof), u64be(height))

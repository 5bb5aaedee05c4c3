/** What final blocks do to money, before it is written: notes that come, notes that are spent, and what lies in the pot. */
import { hex } from '../../../src/base/bytes.ts'
import { grow, noteHash, plainHash, publicNote, rootOf, sealedLeaf, type Edge, type Payment } from '../../../src/registry/money/index.ts'
import type { Roots } from '../order.ts'

/**
 * The three trees' growing ends. Each note adds one leaf to `notes` and one to `sealed`, so these
 * two keep the same size; `nullifiers` grows on its own.
 */
export interface Edges {
  notes: Edge
  sealed: Edge
  nullifiers: Edge
}

export interface MoneyGround {
  edges: Edges
  isSpent(nullifier: Uint8Array): boolean
}

/**
 * Gathers without changing the ground. The order of both lists matters: the ledger numbers their
 * items by position, counting on from the sizes of its own logs.
 */
export class MoneyDraft {
  readonly notes: { commitment: Uint8Array; sealed: Uint8Array }[] = []
  readonly nullifiers: Uint8Array[] = []
  /**
   * Kept as hex, since a Set compares byte arrays by identity and would miss an equal nullifier.
   */
  readonly #spent = new Set<string>()
  #edges: { at: number; edges: Edges } | undefined

  constructor(private readonly ground: MoneyGround) {}

  isSpent(nullifier: Uint8Array): boolean {
    return this.#spent.has(hex(nullifier)) || this.ground.isSpent(nullifier)
  }

  canPay({ nullifier1, nullifier2 }: Payment): boolean {
    return !this.isSpent(nullifier1) && !this.isSpent(nullifier2)
  }

  /** Whether it took effect: of two payments with the same note the first one counts. */
  pay(payment: Payment): boolean {
    // Asked before anything is added, so a refused payment leaves the draft as it was.
    if (!this.canPay(payment)) return false
    for (const nullifier of [payment.nullifier1, payment.nullifier2]) {
      this.#spent.add(hex(nullifier))
      this.nullifiers.push(nullifier)
    }
    this.notes.push({ commitment: payment.commitment1, sealed: payment.note1 }, { commitment: payment.commitment2, sealed: payment.note2 })
    return true
  }

  /** In public: refunds, grants, income. */
  make(v: number, address: Uint8Array): void {
    // Zero makes no note and so takes no number in the log.
    if (v > 0) this.notes.push(publicNote(v, address))
  }

  get edges(): Edges {
    // Both lists only grow here, so their joint length tells whether the kept edges still fit: a
    // payment adds 4, a public note 1.
    const at = this.notes.length + this.nullifiers.length
    if (this.#edges?.at !== at) {
      const { notes, sealed, nullifiers } = this.ground.edges
      // Grown from the ground with the whole draft each time. The ground must not move on while
      // the draft still takes notes, or earlier ones would count twice.
      this.#edges = {
        at,
        edges: {
          notes: grow(noteHash(), notes, this.notes.map(({ commitment }) => commitment)),
          sealed: grow(plainHash(), sealed, this.notes.map((note) => sealedLeaf(note.sealed))),
          nullifiers: grow(plainHash(), nullifiers, this.nullifiers),
        },
      }
    }
    return this.#edges.edges
  }

  get roots(): Pick<Roots, 'notesRoot' | 'notesSize' | 'encRoot' | 'nullifiersRoot'> {
    return rootsOf(this.edges)
  }
}

/**
 * Takes bare edges, so a ground's roots can be had without a draft. `notesSize` serves for the
 * sealed tree too.
 */
export const rootsOf = ({ notes, sealed, nullifiers }: Edges): MoneyDraft['roots'] => ({
  notesRoot: rootOf(noteHash(), notes), notesSize: notes.size, encRoot: rootOf(plainHash(), sealed), nullifiersRoot: rootOf(plainHash(), nullifiers),
})

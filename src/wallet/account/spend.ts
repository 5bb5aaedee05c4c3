/**
 * One payment on its way: what it takes and makes never changes, so whatever happens to it, it can land once only. For a newer
 * block it is proved anew.
 */
import { hex } from '../../base/bytes.ts'
import { randomBytes } from '../../core/index.ts'
import { NET } from '../../registry/index.ts'
import {
  bytesOf, contextOf, nullifierOf, payRequest, proofHash, type Output, type Payment,
} from '../../registry/money/index.ts'
import { encode } from '../../wire/index.ts'
import type { Logs, Point } from '../logs.ts'
import type { OwnNote } from './notes.ts'

export type SpendKind = 'Pay' | 'Gift' | 'Sweep' | 'Merge' | 'Reclaim' | 'Claim'
export type SpendState = 'built' | 'sent' | 'included' | 'lost' | 'dead' | 'none'

export interface Plan {
  kind: SpendKind
  notes: readonly OwnNote[]
  /** In the order in which they stand in the log: drawn by lot, so that nobody can tell the change. */
  made: readonly [Output, Output]
  changeAt: 0 | 1
  /** What the key of the voucher that it makes follows from. */
  gift?: string
  /** Of a transfer: what its change says, and the changes that higher fees would leave. */
  words?: Uint8Array
  dearer?: readonly string[]
  /** What leaves: the fee, or the price of a name. */
  out: number
  /** Of the fee that the person agreed to. */
  step: number
  /** A name's claim that it pays for. */
  claim?: { name: Uint8Array; owner: Uint8Array }
}

/** What tells later, from the logs alone, whether it was this payment that took its notes: no other one makes the same change. */
export interface Trace {
  nf1: string
  /** Of each of its tries, also of those with a higher fee that a later copy of the account may make. */
  changes: string[]
}

interface Dummy {
  nk: Uint8Array
  rho: Uint8Array
}

export class Spend {
  state: SpendState = 'built'
  /** Unix seconds, once it may have left. */
  sentAt = 0
  /** Lines since the genesis, when it left. */
  sentHeight = 0
  readonly nf1: string
  readonly trace: Trace
  /** The try that left, while this newer one has not. */
  before: Spend | undefined
  readonly #dummy: Dummy | undefined
  #proof: { payment: Omit<Payment, 'proofHash'>; proof?: Uint8Array } | undefined

  constructor(readonly plan: Plan, private readonly chain: Uint8Array, earlier?: Spend) {
    this.nf1 = plan.notes[0]!.nullifier
    this.trace = { nf1: this.nf1, changes: [...new Set([...(earlier?.trace.changes ?? []), hex(plan.made[plan.changeAt].commitment), ...(plan.dearer ?? [])])] }
    // The same one again: else everybody sees which of two notes was none.
    this.#dummy = plan.notes.length > 1 ? undefined : (earlier && earlier.#dummy) ?? { nk: number(), rho: number() }
  }

  get nullifiers(): string[] {
    return this.plan.notes.map(({ nullifier }) => nullifier)
  }

  /** What the prover is asked, over the newest checked logs. Secret: whoever proves wipes it. */
  async request(logs: Logs, point: Point): Promise<Uint8Array> {
    const { notes, made, out, claim } = this.plan
    const spent = await Promise.all(notes.map(async ({ v, nk, rho, index }) => ({ v, nk, rho, index, isReal: true, path: await logs.path(index) })))
    const dummy = this.#dummy && { v: 0, ...this.#dummy, index: 0, isReal: false, path: new Uint8Array(1024) }
    const [spent1, spent2] = [...spent, ...(dummy ? [dummy] : [])]
    const payment = {
      height: point.height, nullifier1: nullifierOf(spent1!.nk, spent1!.rho, spent1!.index), out,
      nullifier2: nullifierOf(spent2!.nk, spent2!.rho, spent2!.index, spent2!.isReal),
      commitment1: made[0].commitment, commitment2: made[1].commitment, note1: made[0].sealed, note2: made[1].sealed,
    }
    this.#proof = { payment }
    return encode(payRequest, {
      version: undefined, net: NET, root: point.notesRoot, ctx: bytesOf(contextOf(this.chain, payment, claim?.name, claim?.owner)), out,
      spent1: spent1!, spent2: spent2!, made1: made[0], made2: made[1],
    })
  }

  setProof(proof: Uint8Array): void {
    if (!this.#proof) throw new Error('this payment was not asked to be proved')
    this.#proof.proof = proof
  }

  /** Nothing while the proof is missing. */
  get proved(): { payment: Payment; proof: Uint8Array } | undefined {
    const { payment, proof } = this.#proof ?? {}
    return payment && proof && { payment: { ...payment, proofHash: proofHash(proof) }, proof }
  }
}

/** Below the field's order in any case. */
function number(): Uint8Array {
  const bytes = randomBytes(32)
  bytes[0]! &= 0x3f
  return bytes
}


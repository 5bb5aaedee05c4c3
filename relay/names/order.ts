/**
 * The two halves of the registry meet here. One half orders entries: it knows blocks, votes and signers, and nothing of names.
 * The other carries out what is final, and knows nothing of votes.
 */
import type { Signal } from '../../src/base/signal.ts'
import type { Header, Row } from '../../src/wire/names/index.ts'

/** As it travels. */
export interface BareBlock {
  id: Uint8Array
  header: Header
  /** Whole frames, in their order. */
  entries: readonly Uint8Array[]
}

/** In its place in a chain. */
export interface Block extends BareBlock {
  /** Number of the last block that this one's own ancestors make final: from there on a claim before it waits for its key. */
  settled: number
}

/** Whoever orders entries. */
export interface Order {
  give(entry: Uint8Array): void
  /** Each block once, parents first. */
  readonly final: Signal<Block>
}

/** What a line block's header says of the state after all blocks that its own chain has made final. */
export type Roots = Pick<Header, 'book' | 'namesRoot' | 'names' | 'rest' | 'notesRoot' | 'notesSize' | 'encRoot' | 'nullifiersRoot'>

/** Signers stand behind another state than the one that follows here. */
export class OtherState extends Error {
  override readonly name = 'OtherState'
}

/** Where the state on the disk stands. In a new registry both are its first block, and the certificate is empty. */
export interface Written {
  /** The newest line block that was certified: its roots are those of this state. */
  line: Pick<Block, 'id' | 'header'>
  certificate: Uint8Array
  /** The last block that this state shows. */
  shown: { id: Uint8Array; number: number }
}

/**
 * The state, as whoever orders entries needs it. Blocks that are handed in follow each other; those that the disk shows already
 * (by their number) are skipped, since it may have moved on meanwhile.
 */
export interface Outcome {
  readonly written: Written
  /** Who signs the blocks of a week: the rows of the genesis, or of the certified turn that brought them. */
  table(week: number): readonly Row[] | undefined
  /** Nothing of it is kept: another chain may become final. `turn`: the week whose table comes next, with its rows. */
  after(blocks: readonly Block[], slot: number, turn?: number): { roots: Roots; table?: readonly Row[] }
  /** Form, size, signatures, stamps and proofs: whether an entry may stand in a block of this slot. */
  isSound(entry: Uint8Array, slot: number): Promise<boolean>
  /** Whether it would have an effect on the newest state: only that waits for a block. */
  isOfUse(entry: Uint8Array): boolean
  /** From another relay, for a later block. What takes long to check is checked now: a leader has a second and a half for all. */
  came?(entry: Uint8Array, from: string): void
  /** Keys of claims whose shares have come, ready to go into the next block. */
  keys(): readonly Uint8Array[]
  /** A claim stands in the chain and is not settled: that takes its key, or some blocks more. */
  isWaiting(): boolean
  /** Signers stand behind this line block: changes, header and certificate go to the disk in one commit. Raises `OtherState`. */
  certified(line: Block, certificate: Uint8Array, blocks: readonly Block[]): Promise<void>
}

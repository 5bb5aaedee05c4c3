/** The logs of money on this relay's disk: every note and every nullifier by its number, and what wallets ask of them. */
import { bytesEq, gConcat } from '../../../src/base/bytes.ts'
import { NO_EDGE } from '../../../src/registry/money/index.ts'
import { decode, encode, fixed, list, record, type ValueOf } from '../../../src/wire/index.ts'
import {
  BLOCK, certificate, CODE, gridAnswer, hash, header, HEADER_SIZE, n16, n32, SET, TILE, tileAnswer, type Header,
} from '../../../src/wire/names/index.ts'
import { recordKey, type Change, type Store } from '../../store.ts'
import type { Edges, MoneyDraft, MoneyGround } from './draft.ts'

/** A wallet that was open a day ago finds the point that it began with. */
const MAX_POINTS = 288

/**
 * A tree's size and at most 32 open hashes: enough to append leaves without reading the old ones.
 */
const edge = record({ size: n32, open: list(hash, 32, n16) })
const edgesField = record({ notes: edge, sealed: edge, nullifiers: edge })
/**
 * One more than MAX_POINTS, since the first block is kept beside the newest 288.
 */
const points = list(record({ id: hash, height: n32, notes: n32, nullifiers: n32 }), MAX_POINTS + 1, n16)
type Point = ValueOf<typeof points>[number]
const newest = record({ header: fixed(HEADER_SIZE), certificate })

const u32 = (value: number): Uint8Array => encode(n32, value)
/** All of money stands under one letter of the registry's store. */
const key = (mark: string, ...parts: Uint8Array[]): Uint8Array => recordKey('m', Uint8Array.of(mark.charCodeAt(0)), ...parts)

const NOTHING: Edges = { notes: NO_EDGE, sealed: NO_EDGE, nullifiers: NO_EDGE }

/**
 * Marks in the store: `v` notes and `s` nullifiers by number, `x` nullifiers by value, `e` the
 * edges, `g` the grid points, `q` the newest one with its certificate. The three fields mirror
 * `e`, `g` and `q`, so that answers need the store for leaves alone.
 */
export class Ledger implements MoneyGround {
  #edges: Edges
  /** Grid points, the oldest first; the network's first block stays. */
  #points: readonly Point[]
  #newest: Uint8Array

  /**
   * What the store lacks starts empty: no notes, the first block as the only point at height 0,
   * and that block with an empty certificate as the newest.
   */
  constructor(private readonly store: Pick<Store, 'get'>, first: { id: Uint8Array; block: Header }) {
    const [edges, known, grid] = ['e', 'g', 'q'].map((mark) => store.get(key(mark)))
    this.#edges = edges ? decode(edgesField, edges.slice()) : NOTHING
    this.#points = known ? decode(points, known.slice()) : [{ id: first.id, height: 0, notes: 0, nullifiers: 0 }]
    this.#newest = grid ?? encode(newest, { header: encode(header, first.block), certificate: new Uint8Array(0) })
  }

  /**
   * Sets edges and points in memory back to the start. No key of the store is removed here, and
   * `isSpent` goes on reading the store.
   */
  forget(): void {
    this.#edges = NOTHING
    this.#points = this.#points.slice(0, 1)
  }

  get edges(): Edges {
    return this.#edges
  }

  /**
   * Being there is what counts; the value under `x` is not looked at.
   */
  isSpent(nullifier: Uint8Array): boolean {
    return this.store.get(key('x', nullifier)) !== undefined
  }

  /** Notes and nullifiers from these numbers on, so many at most. */
  since(notes: number, nullifiers: number, most: number): { notes: Uint8Array[]; nullifiers: Uint8Array[] } {
    // Cut at the log's end: with 10 notes, from 8 and at most 5 gives 2, and from 12 gives none.
    // Below the size a leaf must exist, since `changes` lists new leaves together with the edges
    // that count them.
    const some = (mark: string, from: number, size: number) =>
      Array.from({ length: Math.max(0, Math.min(most, size - from)) }, (_, i) => this.store.get(key(mark, u32(from + i)))!)
    return { notes: some('v', notes, this.#edges.notes.size), nullifiers: some('s', nullifiers, this.#edges.nullifiers.size) }
  }

  /** What a certified line block writes, and what is then remembered. */
  changes(draft: MoneyDraft, id: Uint8Array, block: Header, certificate: Uint8Array): { changes: Change[]; done(): void } {
    // Nothing in memory moves until `done` is called, which belongs after the write: edges ahead
    // of the store would make `since` and `answer` ask for leaves that are not there.
    const { edges } = draft
    const isGrid = (block.flags & BLOCK.grid) !== 0
    const point = { id, height: block.height, notes: edges.notes.size, nullifiers: edges.nullifiers.size }
    // The first point, the last 287 of the others and the new one: 289 at most, which is just what
    // `points` can hold.
    const known = isGrid ? [this.#points[0]!, ...this.#points.slice(1).slice(1 - MAX_POINTS), point] : this.#points
    const grid = isGrid ? encode(newest, { header: encode(header, block), certificate }) : this.#newest
    // The sizes before this block, from which new items are numbered: with 3 notes in the log, two
    // new ones become 3 and 4.
    const { notes, nullifiers } = this.#edges
    return {
      changes: [
        ...draft.notes.map(({ commitment, sealed }, i) => ({ key: key('v', u32(notes.size + i)), value: gConcat(commitment, sealed) })),
        ...draft.nullifiers.flatMap((nullifier, i) => [
          { key: key('s', u32(nullifiers.size + i)), value: nullifier.slice() }, { key: key('x', nullifier), value: Uint8Array.of(1) },
        ]),
        ...(draft.notes.length || draft.nullifiers.length ? [{ key: key('e'), value: encode(edgesField, written(edges)) }] : []),
        ...(isGrid ? [{ key: key('g'), value: encode(points, [...known]) }, { key: key('q'), value: grid }] : []),
      ],
      done: () => {
        this.#edges = edges
        this.#points = known
        this.#newest = grid
      },
    }
  }

  /** A tile as it stood at a grid point, or the newest point itself. */
  answer({ block, set, tile }: { block: Uint8Array; set: number; tile: number }): Uint8Array {
    // Whoever asks for the newest point cannot name it yet, so the block's id has to be all zeros
    // and the tile 0.
    if (set === SET.grid) {
      const isForm = tile === 0 && block.every((byte) => byte === 0)
      return isForm ? encode(gridAnswer, { set: undefined, ...decode(newest, this.#newest.slice()) }) : encode(n16, CODE.bad)
    }
    if (set !== SET.notes && set !== SET.nullifiers) return encode(n16, CODE.bad)
    const point = this.#points.find(({ id }) => bytesEq(id, block))
    if (!point) return encode(n16, CODE.stale)
    // The logs only grow at their end, so an old state is today's log cut at the size that the
    // point remembers.
    const size = set === SET.notes ? point.notes : point.nullifiers
    const first = tile * TILE[set].leaves
    // The last tile may be part full and one past the end is empty: were a tile 4 leaves and the
    // size 10, tile 2 would give 2 leaves and tile 3 none.
    const many = Math.max(0, Math.min(TILE[set].leaves, size - first))
    const mark = set === SET.notes ? 'v' : 's'
    const leaves = Array.from({ length: many }, (_, i) => this.store.get(key(mark, u32(first + i)))!)
    return encode(tileAnswer, { set, tile, block, height: point.height, size, leaves: gConcat(...leaves) })
  }
}

/**
 * Copies the lists of open hashes into plain arrays for the encoder; the hashes themselves are
 * shared.
 */
const written = ({ notes, sealed, nullifiers }: Edges): ValueOf<typeof edgesField> => {
  const plain = ({ size, open }: Edges['notes']) => ({ size, open: [...open] })
  return { notes: plain(notes), sealed: plain(sealed), nullifiers: plain(nullifiers) }
}

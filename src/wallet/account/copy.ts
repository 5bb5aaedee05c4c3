/**
 * This device's copy of the public logs of money. Nothing that a relay sent counts before all of it hashes to the roots of one
 * proven block, so nobody can invent, hide or move a leaf. It lives on a thread of its own: hashing a tile takes 60 ms, and
 * looking for one's notes among a million takes a minute.
 */
import { bytesEq, hex } from '../../base/bytes.ts'
import { Refusal } from '../../registry/index.ts'
import {
  DEPTH, grow, isMarked, isZero, markOf, NO_EDGE, noteHash, openNote, plainHash, readPublic, rootOf, rootWithin, sealedLeaf, type Edge, type Payee,
} from '../../registry/money/index.ts'
import { decodeWhole, n16, SET, TILE, tileAnswer } from '../../wire/names/index.ts'

/** More than that this device does not hold. */
const MAX = { [SET.notes]: 2 ** 20, [SET.nullifiers]: 2 ** 21 } as const
const TILE_LEVEL = 8

export interface Point {
  id: Uint8Array
  height: number
  notesRoot: Uint8Array
  notesSize: number
  encRoot: Uint8Array
  nullifiersRoot: Uint8Array
}

type LogSet = typeof SET.notes | typeof SET.nullifiers

/** Whose notes are looked for. `tag` comes back with what is found. */
export interface Wanted {
  purses: readonly (Payee & { tag: string })[]
  /** Where money comes in public. */
  addresses: readonly { address: Uint8Array; tag: string }[]
}
export interface FoundNote {
  index: number
  v: number
  tag: string
  /** Not for public notes: whoever owns the address knows it. */
  rho?: Uint8Array
  memo?: Uint8Array
}

/** Leaves that were taken, the edges up to a moment, and the part that is proven. */
export class Copy {
  #notes: Uint8Array[] = []
  #nullifiers: Uint8Array[] = []
  readonly #spent = new Map<string, number>()
  #edges: { notes: Edge; sealed: Edge; nullifiers: Edge } = { notes: NO_EDGE, sealed: NO_EDGE, nullifiers: NO_EDGE }
  #checked = { notes: 0, nullifiers: 0, height: 0 }
  /** Roots of whole tiles of notes: what paths are made of. */
  readonly #tiles = new Map<number, Uint8Array>()

  get checked(): { notes: number; nullifiers: number; height: number } {
    return this.#checked
  }

  /** The tile to ask for next: the last one, partly held, is asked for whole again, so that all wallets ask alike. */
  next(set: LogSet): number {
    return Math.floor((set === SET.notes ? this.#notes : this.#nullifiers).length / TILE[set].leaves)
  }

  /** Takes one answer, unchecked, and says how large the log is. `size`: as known so far, or -1. */
  take(answer: Uint8Array, point: Pick<Point, 'id' | 'height'>, set: LogSet, tile: number, size: number): number {
    if (answer.length === 2) throw new Refusal('tiles', 'Refused', decodeWhole(n16, answer))
    const read = decodeWhole(tileAnswer, answer)
    const isAsked = read.set === set && read.tile === tile && read.height === point.height && bytesEq(read.block, point.id)
    if (!isAsked || (size >= 0 && read.size !== size)) throw new Refusal('tiles', 'Other')
    if (read.size > MAX[set]) throw new Refusal('tiles', 'Cap')
    const held = set === SET.notes ? this.#notes : this.#nullifiers
    const { leaves, size: width } = TILE[set]
    const first = tile * leaves
    const many = Math.max(0, Math.min(leaves, read.size - first))
    if (first > held.length || read.size < held.length || read.leaves.length !== many * width) throw new Refusal('tiles', 'Size')
    const fresh = Array.from({ length: many }, (_, i) => read.leaves.slice(i * width, (i + 1) * width)).slice(held.length - first)
    if (fresh.some((leaf) => isZero(leaf.subarray(0, 32)))) throw new Refusal('tiles', 'Zero')
    held.push(...fresh)
    return read.size
  }

  /** All of it against one proven block. What does not hold is dropped. */
  check(point: Point): boolean {
    const { notes: from, nullifiers: spentFrom } = this.#checked
    const fresh = this.#notes.slice(from)
    const edges = {
      notes: grow(noteHash(), this.#edges.notes, fresh.map((leaf) => leaf.subarray(0, 32))),
      sealed: grow(plainHash(), this.#edges.sealed, fresh.map((leaf) => sealedLeaf(leaf.subarray(32)))),
      nullifiers: grow(plainHash(), this.#edges.nullifiers, this.#nullifiers.slice(spentFrom)),
    }
    const holds = this.#notes.length === point.notesSize && bytesEq(rootOf(noteHash(), edges.notes), point.notesRoot)
      && bytesEq(rootOf(plainHash(), edges.sealed), point.encRoot) && bytesEq(rootOf(plainHash(), edges.nullifiers), point.nullifiersRoot)
    if (!holds) {
      this.rollback()
      return false
    }
    this.#nullifiers.slice(spentFrom).forEach((nullifier, i) => this.#spent.set(hex(nullifier), spentFrom + i))
    this.#edges = edges
    this.#checked = { notes: this.#notes.length, nullifiers: this.#nullifiers.length, height: point.height }
    return true
  }

  rollback(): void {
    this.#notes.length = this.#checked.notes
    this.#nullifiers.length = this.#checked.nullifiers
  }

  /** From leaf `from` on: what was looked through once needs no second look for the same purses. */
  find({ purses, addresses }: Wanted, from = 0, to = Infinity): FoundNote[] {
    const known = new Map(addresses.map(({ address, tag }) => [hex(address), tag]))
    const found: FoundNote[] = []
    for (let index = from; index < Math.min(to, this.#checked.notes); index++) {
      const commitment = this.#notes[index]!.subarray(0, 32)
      const sealed = this.#notes[index]!.subarray(32)
      const shown = readPublic(commitment, sealed)
      const tag = shown && known.get(hex(shown.address))
      if (tag !== undefined) found.push({ index, v: shown!.v, tag })
      if (shown) continue
      for (const purse of purses) {
        const note = isMarked(sealed, markOf(purse, commitment)) ? openNote(purse, commitment, sealed) : undefined
        if (note) found.push({ index, tag: purse.tag, ...note })
      }
    }
    return found
  }

  /** Where a commitment stands. In several places there are several notes. */
  placesOf(commitment: Uint8Array): number[] {
    const places: number[] = []
    for (let index = 0; index < this.#checked.notes; index++) if (bytesEq(this.#notes[index]!.subarray(0, 32), commitment)) places.push(index)
    return places
  }

  /** Which of these nullifiers were spent. */
  spent(nullifiers: readonly string[]): boolean[] {
    return nullifiers.map((one) => this.#spent.has(one))
  }

  /** Hashes beside the way from a note to the root of the checked log, bottom up. */
  path(index: number): Uint8Array {
    const hash = noteHash()
    const size = this.#checked.notes
    const tileRoot = (tile: number): Uint8Array => {
      const end = (tile + 1) * 2 ** TILE_LEVEL
      const known = this.#tiles.get(tile)
      if (known) return known
      const root = rootWithin(hash, this.#leaves(tile * 2 ** TILE_LEVEL, Math.min(end, size)), TILE_LEVEL)
      if (end <= size) this.#tiles.set(tile, root)
      return root
    }
    const out = new Uint8Array(DEPTH * 32)
    const own = Math.floor(index / 2 ** TILE_LEVEL)
    let row = this.#leaves(own * 2 ** TILE_LEVEL, Math.min((own + 1) * 2 ** TILE_LEVEL, size))
    let at = index % 2 ** TILE_LEVEL
    const up = (level: number) => {
      out.set(row[at ^ 1] ?? hash.empty[level]!, level * 32)
      row = Array.from({ length: Math.ceil(row.length / 2) }, (_, i) => hash.join(row[2 * i]!, row[2 * i + 1] ?? hash.empty[level]!))
      at >>= 1
    }
    for (let level = 0; level < TILE_LEVEL; level++) up(level)
    row = Array.from({ length: Math.ceil(size / 2 ** TILE_LEVEL) }, (_, tile) => tileRoot(tile))
    at = own
    for (let level = TILE_LEVEL; level < DEPTH; level++) up(level)
    return out
  }

  #leaves(from: number, to: number): Uint8Array[] {
    return this.#notes.slice(from, to).map((leaf) => leaf.subarray(0, 32))
  }
}

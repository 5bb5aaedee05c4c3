/**
 * The blocks that a relay knows above those that went, with the votes and seals for each. Which of them are notarised, and
 * which are final, follows from the votes alone.
 */
import { bytesEq, hex } from '../../src/base/bytes.ts'
import { isEnough, STEP_S, weekOf, weightOf } from '../../src/registry/index.ts'
import { BLOCK, type Row } from '../../src/wire/names/index.ts'
import type { BareBlock, Block } from './order.ts'

/** Who signs in a week. */
export interface Table {
  rows: readonly Row[]
  weight: number
}

export const tableOf = (rows: readonly Row[]): Table => ({ rows, weight: weightOf(rows) })

export interface Vote {
  /** Of the table whose row votes. */
  week: number
  row: number
  id: Uint8Array
  slot: number
  signature: Uint8Array
}

/** One block in the tree. */
export interface Place {
  readonly name: string
  readonly block: Block
  parent: Place | undefined
  readonly children: Set<Place>
  /** The turn at or below it, where the same table signs both: above a turn the old table makes only empty blocks. */
  turn: Place | undefined
  /** By row of the table that signs it. */
  readonly votes: Map<number, Uint8Array>
  readonly seals: Map<number, Uint8Array>
  weight: number
  /** It, and all before it. */
  isNotarised: boolean
  isFinal: boolean
  /** Of a line block that enough signers sealed. */
  certificate: Uint8Array | undefined
}

export const isLine = ({ header }: Pick<BareBlock, 'header'>): boolean => (header.flags & BLOCK.line) !== 0
export const isTurn = ({ header }: Pick<BareBlock, 'header'>): boolean => (header.flags & BLOCK.turn) !== 0

/** The week whose table signs what stands on this block, once it is final. */
export const weekAbove = (block: BareBlock): number => (isTurn(block) ? weekOf(block.header.slot) : block.header.week)

const areNeighbours = (below: BareBlock, above: BareBlock): boolean =>
  above.header.slot - below.header.slot === STEP_S && below.header.slot - below.header.parentSlot === STEP_S

/**
 * What a relay begins to build on: the last block that the disk shows, and below it as many as tell, for whatever comes above, which
 * blocks its own ancestors make final. Nothing if some of them are missing.
 */
export function groundIn(blocks: readonly BareBlock[], shown: Uint8Array): BareBlock[] | undefined {
  const known = new Map(blocks.map((block) => [hex(block.id), block]))
  const ground: BareBlock[] = []
  for (let block = known.get(hex(shown)); block; block = known.get(hex(block.header.parent))) ground.unshift(block)
  const isDeep = ground.some((block, i) => block.header.number === 0 || (i > 0 && isSettledBy(ground[i - 1]!, block)))
  return isDeep ? ground : undefined
}

/** The first blocks of a table's chain stand on a turn, which is final; else it takes three neighbours. */
const isSettledBy = (below: BareBlock, above: BareBlock): boolean =>
  below.header.week !== above.header.week || areNeighbours(below, above)

/** Blocks whose parent has not come: liars could send them without end. */
const MAX_WAITING = 512
const MAX_BESIDE = 8
/** Steps: a parent that has not come by then comes with what stands on it. */
const WAITS = 12
/** Blocks that were voted for and have not come. */
const MAX_EARLY = 2000

export class Blocks {
  readonly #places = new Map<string, Place>()
  /** By the parent that they wait for. */
  readonly #orphans = new Map<string, { blocks: BareBlock[]; steps: number }>()
  /** Votes for blocks that have not come, by block. */
  readonly #early = new Map<string, Vote[]>()
  #newest: Place
  #proof: Place
  #tip: Place

  /**
   * `ground`: final blocks, each on the one before; the last is what the disk shows, and they reach down to what was settled there.
   * `onFinal` hears of each block above once, parents first, before the next week's table is asked for.
   */
  constructor(
    ground: readonly BareBlock[], private readonly table: (week: number) => Table | undefined, private readonly onFinal: (place: Place) => void,
    private readonly onSplit: (place: Place) => void,
  ) {
    let last: Place | undefined
    for (const block of ground) {
      last = this.#place(block, last)
      last.isNotarised = last.isFinal = true
    }
    this.#newest = this.#proof = this.#tip = last!
  }

  /** The newest final block. */
  get final(): Place {
    return this.#newest
  }
  /** The block whose votes, or whose certificate, made that one final. */
  get proof(): Place {
    return this.#proof
  }
  /** The end of the longest notarised chain. */
  get tip(): Place {
    return this.#tip
  }
  /** Whose table signs new blocks. */
  get week(): number {
    return weekAbove(this.#newest.block)
  }

  find(id: Uint8Array): Place | undefined {
    return this.#places.get(hex(id))
  }
  all(): Iterable<Place> {
    return this.#places.values()
  }

  /** Nothing while its parent, or the table that signs it, is not known: it then waits for them. */
  add(block: BareBlock): Place | undefined {
    const known = this.find(block.id)
    if (known) return known
    const parent = this.find(block.header.parent)
    const { week } = block.header
    if (!parent || (week !== parent.block.header.week && !parent.isFinal)) {
      this.#keepOrphan(block)
      return undefined
    }
    // The old table goes on above a turn, beside the new one that begins there.
    const isNext = week === parent.block.header.week || (isTurn(parent.block) && week === weekAbove(parent.block))
    if (!isNext || block.header.number !== parent.block.header.number + 1 || block.header.slot <= parent.block.header.slot) return undefined
    const place = this.#place(block, parent)
    for (const vote of this.#early.get(place.name) ?? []) this.#count(place, vote)
    this.#early.delete(place.name)
    this.#adopt(place)
    return place
  }

  /** A vote that was checked. */
  vote(vote: Vote): void {
    const name = hex(vote.id)
    const place = this.#places.get(name)
    if (place) return this.#count(place, vote)
    const early = this.#early.get(name) ?? []
    if (!early.some(({ row }) => row === vote.row)) this.#early.set(name, [...early, vote])
    // Votes of others come again with their blocks.
    if (this.#early.size > MAX_EARLY) this.#early.delete(this.#early.keys().next().value!)
  }

  /** Votes for a block that has not come: whoever voted has it. */
  get missing(): Vote | undefined {
    return [...this.#early.values()].at(-1)?.[0]
  }

  /** Enough signers sealed it: whoever missed the votes knows by this that it is final. */
  certify(place: Place, certificate: Uint8Array): void {
    place.certificate ??= certificate
    this.#finalise(place, place)
  }

  /**
   * The last block that is final by what stands below and at `top` alone: the same for everybody, whatever else they know. Nothing
   * where that went long ago.
   */
  shownBy(top: Place): Place | undefined {
    let above = top
    for (let { parent } = above; parent; { parent } = above) {
      if (isSettledBy(parent.block, above.block)) return parent
      above = parent
    }
    return above.block.header.number === 0 ? above : undefined
  }

  /** From the block after number `from` up to `top`. */
  path(from: number, top: Place): Place[] {
    const path: Place[] = []
    for (let place: Place | undefined = top; place && place.block.header.number > from; place = place.parent) path.push(place)
    return path.reverse()
  }

  /** Once a step: lets go of votes for blocks that never came, and of blocks whose parents never did. */
  forgetWaiting(before: number): void {
    for (const [parent, one] of this.#orphans) if (++one.steps > WAITS) this.#orphans.delete(parent)
    for (const [name, [vote]] of this.#early) if (vote!.slot < before) this.#early.delete(name)
  }

  /** Lets go of those, children last, that one relay alone may have made up: nobody honest stands behind them for sure. They can come again. */
  dropLoose(places: readonly Place[]): void {
    for (const place of [...places].reverse()) {
      const weight = this.table(place.block.header.week)?.weight ?? 0
      if (!place.isNotarised && !place.children.size && place.weight * 3 <= weight) this.#drop(place)
    }
  }

  /** Lets go of what nobody needs who knows what the disk shows, and of what found no votes; both only when they are old. */
  forget(shown: Uint8Array, before: number): Place[] {
    const settled = this.find(shown)?.block.settled ?? 0
    const gone = [...this.#places.values()].filter((place) => {
      const { number, slot } = place.block.header
      return slot < before && place !== this.#newest && (number < settled || (!place.isNotarised && !place.children.size))
    })
    for (const place of gone) this.#drop(place)
    return gone
  }

  #drop(place: Place): void {
    this.#places.delete(place.name)
    place.parent?.children.delete(place)
    for (const child of place.children) child.parent = undefined
  }

  #place(bare: BareBlock, parent: Place | undefined): Place {
    const block: Block = { ...bare, settled: parent ? (this.shownBy(parent)?.block.header.number ?? 0) : 0 }
    const place: Place = {
      name: hex(block.id), block, parent, children: new Set(), votes: new Map(), seals: new Map(), weight: 0, isNotarised: false, isFinal: false,
      certificate: undefined, turn: parent?.block.header.week === block.header.week ? parent.turn : undefined,
    }
    if (isTurn(block)) place.turn = place
    this.#places.set(place.name, place)
    parent?.children.add(place)
    return place
  }

  #keepOrphan(block: BareBlock): void {
    const parent = hex(block.header.parent)
    const { blocks, steps } = this.#orphans.get(parent) ?? { blocks: [], steps: 0 }
    if (blocks.length >= MAX_BESIDE || blocks.some(({ id }) => bytesEq(id, block.id))) return
    this.#orphans.set(parent, { blocks: [...blocks, block], steps })
    if (this.#orphans.size > MAX_WAITING) this.#orphans.delete(this.#orphans.keys().next().value!)
  }

  #adopt(place: Place): void {
    const orphans = this.#orphans.get(place.name)
    this.#orphans.delete(place.name)
    for (const block of orphans?.blocks ?? []) this.add(block)
  }

  #count(place: Place, { week, row, slot, signature }: Vote): void {
    const { header } = place.block
    const table = this.table(week)
    if (header.slot !== slot || header.week !== week || !table?.rows[row] || place.votes.has(row)) return
    place.votes.set(row, signature)
    place.weight += table.rows[row].weight
    this.#settle(place)
  }

  #settle(place: Place): void {
    const { parent, block } = place
    if (place.isNotarised || !parent?.isNotarised) return
    const table = this.table(block.header.week)
    if (!table || !isEnough(place.weight, table.weight)) return
    place.isNotarised = true
    this.#lengthen(place)
    if (parent.block.header.week === block.header.week && areNeighbours(parent.block, block)) this.#finalise(parent.turn ?? parent, place)
    for (const child of place.children) this.#settle(child)
  }

  #lengthen(place: Place): void {
    const { number, week } = place.block.header
    if (week === this.week && number > this.#tip.block.header.number) this.#tip = place
  }

  #finalise(place: Place, proof: Place): void {
    if (place.isFinal) return
    const path = this.path(this.#newest.block.header.number, place)
    if (path[0]?.parent !== this.#newest) return this.onSplit(place)
    this.#proof = proof
    for (const one of path) {
      one.isNotarised = one.isFinal = true
      this.#newest = one
      // What the old table made above a turn counts no more.
      if (isTurn(one.block)) this.#tip = one
      else this.#lengthen(one)
      this.onFinal(one)
      this.#adopt(one)
    }
    for (const child of place.children) this.#settle(child)
  }
}

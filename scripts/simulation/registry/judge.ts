/** Sees every word and every final block of a play, and finds two truths. */
import { hex } from '../../../src/base/bytes.ts'
import { isEnough, weightOf } from '../../../src/registry/index.ts'
import { ENTRY } from '../../../src/wire/names/index.ts'
import type { Word } from '../../../relay/names/agree.ts'
import type { Block } from '../../../relay/names/order.ts'
import { numberOf } from './claims.ts'
import type { Network, PlayedRelay } from './network.ts'

export class Judge {
  readonly faults: string[] = []
  /** Of each place in the order, the block that somebody honest took for final. */
  readonly #final = new Map<number, string>()
  /** Signers who sealed, by block. */
  readonly #seals = new Map<string, Set<number>>()
  readonly #headers = new Map<string, Block['header']>()
  /** By height. */
  readonly #certified = new Map<number, string>()
  /** Claims that a holder opened, with the block that made their place final. */
  readonly #opened = new Map<number, string>()
  /** How long after its line each line block was final for the first relay, and when. */
  readonly lines: { at: number; after: number }[] = []

  constructor(private readonly network: Network) {
    network.onSaid = (from, word) => this.#hear(from, word)
    network.onFinal = (relay, block) => this.#onFinal(relay, block)
  }

  #onFinal(relay: PlayedRelay, { id, header, entries }: Block): void {
    const { network } = this
    const known = this.#final.get(header.number)
    if (known === undefined) {
      this.#final.set(header.number, hex(id))
      if (header.flags & 1) this.lines.push({ at: network.now, after: network.now - Math.floor(header.slot / 30) * 30 })
    } else if (known !== hex(id)) this.faults.push(`two blocks are final at number ${header.number} (relay ${relay.index}, ${network.now.toFixed(1)})`)
    for (const entry of entries) {
      if (entry[0] !== ENTRY.claim) continue
      const claim = numberOf(entry)
      network.share(relay, claim)
      this.#opened.set(claim, hex(id))
    }
  }

  #hear(_from: PlayedRelay, word: Word): void {
    if (word.kind === 'Propose') this.#headers.set(hex(word.block.id), word.block.header)
    if (word.kind !== 'Seal') return
    const { id, row, week } = word.seal
    const name = hex(id)
    const header = this.#headers.get(name)
    if (!header) return
    const seals = this.#seals.get(name) ?? new Set<number>()
    this.#seals.set(name, seals.add(row))
    const rows = this.network.tableOf(week)
    if (!isEnough([...seals].reduce((sum, at) => sum + rows[at]!.weight, 0), weightOf(rows))) return
    const known = this.#certified.get(header.height)
    if (known !== undefined && known !== name) this.faults.push(`two certificates for height ${header.height}`)
    this.#certified.set(header.height, name)
  }

  /** At the end: whether each opened claim kept its place, for whoever is honest. */
  close(): void {
    const held = new Set(this.#final.values())
    for (const [claim, block] of this.#opened) if (!held.has(block)) this.faults.push(`claim ${claim} was opened and is void`)
  }

  get certificates(): number {
    return this.#certified.size
  }
  get claims(): number {
    return this.#opened.size
  }
}

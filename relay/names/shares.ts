/**
 * How claims open. Each holder sends its share once a claim's place is final, and never before: until then nobody can read
 * which name it is. Whoever has enough of them puts the key into the next block.
 */
import { bytesEq, hex } from '../../src/base/bytes.ts'
import { isKey, isShare, keyFrom, openShare, writeBody } from '../../src/registry/index.ts'
import { ENTRY, MAX_HOLDERS, writeEntry } from '../../src/wire/names/index.ts'
import type { Keys } from '../keys.ts'
import { claimsIn, keysIn, readClaim, type Claim } from './claim.ts'
import type { Message } from './messages.ts'
import type { Block } from './order.ts'
import type { Peers } from './peers.ts'
import type { State } from './state.ts'

/** Of claims whose block is not here yet. */
const MAX_EARLY = 5000
const AT_ONCE = 500

type Share = Extract<Message, { kind: 'Shares' }>['shares'][number]

interface Opening {
  claim: Claim
  /** Of the block that it stands in. */
  number: number
  shares: Map<number, Uint8Array>
  own?: Share | undefined
  key?: Uint8Array | undefined
}

export class Shares {
  /** Claims with a final place and no key in the chain. */
  readonly #open = new Map<string, Opening>()
  readonly #early = new Map<string, Share[]>()

  constructor(private readonly state: State, private readonly keys: Keys, private readonly peers: Peers) {
    for (const { frame, key, number } of state.rest.waiting) if (!key) this.#begin(readClaim(frame), number)
  }

  get isWaiting(): boolean {
    return this.#open.size > 0
  }

  /** Entries for the next block. */
  ready(): Uint8Array[] {
    return [...this.#open.values()].flatMap(({ claim, key }) =>
      key ? [writeEntry({ type: ENTRY.key, body: writeBody(ENTRY.key, { claim: claim.id, key }), auth: new Uint8Array(0) })] : [])
  }

  final({ header: { number }, entries }: Block): void {
    for (const { claim, key } of keysIn(entries)) {
      const opening = this.#open.get(hex(claim))
      if (opening && isKey(opening.claim.body, key)) this.#open.delete(hex(claim))
    }
    this.#send(claimsIn(entries).flatMap((claim) => this.#begin(claim, number)?.own ?? []))
  }

  /** After each line: a word may have been lost, and a claim that did not open in time is given up by all alike. */
  again(): void {
    const { number: shown, waiting } = this.state.rest
    const isWaiting = new Set(waiting.map(({ id }) => hex(id)))
    for (const [id, { number }] of this.#open) if (number <= shown && !isWaiting.has(id)) this.#open.delete(id)
    this.#early.clear()
    // After a copy of another relay's state there are claims whose blocks never came by.
    for (const { frame, key, number } of waiting) if (!key) this.#begin(readClaim(frame), number)
    this.#send([...this.#open.values()].flatMap(({ own }) => own ?? []))
  }

  heard(shares: readonly Share[]): void {
    for (const share of shares) {
      const id = hex(share.claim)
      const opening = this.#open.get(id)
      if (opening) this.#add(opening, share)
      else if (this.#early.size < MAX_EARLY || this.#early.has(id)) {
        const others = this.#early.get(id) ?? []
        if (others.length < MAX_HOLDERS) this.#early.set(id, [...others, share])
      }
    }
  }

  #begin(claim: Claim, number: number): Opening | undefined {
    const id = hex(claim.id)
    if (this.#open.has(id)) return undefined
    const opening: Opening = { claim, number, shares: new Map(), own: this.#own(claim) }
    this.#open.set(id, opening)
    for (const share of this.#early.get(id) ?? []) this.#add(opening, share)
    this.#early.delete(id)
    if (opening.own) this.#add(opening, opening.own)
    return opening
  }

  #own({ id, body, owner }: Claim): Share | undefined {
    const rows = this.state.table(body.week)
    const place = body.holders.shares.findIndex(({ row }) => bytesEq(rows?.[row]?.key, this.keys.publicKey))
    const share = place < 0 ? undefined : openShare(this.keys.secret, rows![body.holders.shares[place]!.row]!, place, body, owner)
    return share && { claim: id, place, share }
  }

  #add(opening: Opening, { place, share }: Share): void {
    const { claim: { body }, shares } = opening
    if (opening.key || shares.has(place) || !isShare(body, place, share)) return
    shares.set(place, share)
    opening.key = keyFrom(body, shares)
  }

  #send(shares: readonly Share[]): void {
    for (let at = 0; at < shares.length; at += AT_ONCE) {
      const message: Message = { kind: 'Shares', shares: shares.slice(at, at + AT_ONCE) }
      for (const { key } of this.state.rows) if (!bytesEq(key, this.keys.publicKey)) this.peers.tell(key, message)
    }
  }
}

/** Relays that work together to take the names of others: each tells the others all that it hears and holds. */
import { hex } from '../../../src/base/bytes.ts'
import { FREE_TIER, keyFrom, mapKey, openBox, openShare, signEntry, type OwnerKey } from '../../../src/registry/index.ts'
import { decode, encode, type ValueOf } from '../../../src/wire/index.ts'
import { ENTRY, entryFrame, query, readEntry, writeEntry, type Row } from '../../../src/wire/names/index.ts'
import type { Keys } from '../../../relay/keys.ts'
import type { RegistryWord } from '../../../relay/links/messages.ts'
import { readClaim, type Claim } from '../../../relay/names/claim.ts'
import { readMessage } from '../../../relay/names/messages.ts'

interface Seen {
  claim: Claim
  shares: Map<number, Uint8Array>
  isRead: boolean
}

export class Plot {
  readonly #seen = new Map<string, Seen>()
  /** What can be guessed, by its place in the registry. */
  readonly #guesses = new Map<string, Uint8Array>()

  /** Their own claims. */
  readonly #own = new Set<string>()

  constructor(private readonly keys: readonly Keys[], private readonly rows: () => readonly Row[]) {}

  guess(index: Uint8Array): void {
    this.#guesses.set(hex(mapKey(index, FREE_TIER)), index)
  }
  /** Of what somebody asks for. */
  recognise(asked: Uint8Array): Uint8Array | undefined {
    return this.#guesses.get(hex(asked))
  }

  own(entry: Uint8Array): void {
    this.#own.add(hex(entry))
  }
  /** Whether this word brings somebody else's claim to a leader. */
  isForeign(word: RegistryWord): boolean {
    const message = word.kind === 'Names' ? readMessage(word.body) : undefined
    return message?.kind === 'Entry' && message.entry[0] === ENTRY.claim && !this.#own.has(hex(message.entry))
  }

  /** Names that can be read with what this word adds. */
  hear(word: RegistryWord): Uint8Array[] {
    if (word.kind !== 'Names') return []
    const message = readMessage(word.body)
    if (message.kind === 'Entry') return this.see(message.entry)
    if (message.kind === 'Propose') return message.block.entries.flatMap((entry) => this.see(entry))
    if (message.kind !== 'Shares') return []
    return message.shares.flatMap(({ claim, place, share }) => {
      const seen = this.#seen.get(hex(claim))
      seen?.shares.set(place, share.slice())
      return seen ? this.#read(seen) : []
    })
  }

  see(entry: Uint8Array): Uint8Array[] {
    if (entry[0] !== ENTRY.claim) return []
    const claim = readClaim(entry.slice())
    const id = hex(claim.id)
    if (this.#seen.has(id)) return []
    const seen: Seen = { claim, shares: new Map(), isRead: false }
    this.#seen.set(id, seen)
    const rows = this.rows()
    claim.body.holders.shares.forEach(({ row }, place) => {
      const own = this.keys.find(({ publicKey }) => hex(publicKey) === hex(rows[row]!.key))
      const share = own && openShare(own.secret, rows[row]!, place, claim.body, claim.owner)
      if (share) seen.shares.set(place, share)
    })
    return this.#read(seen)
  }

  #read(seen: Seen): Uint8Array[] {
    const { claim: { body, owner }, shares } = seen
    const key = seen.isRead ? undefined : keyFrom(body, shares)
    const box = key && openBox(body, key, owner)
    if (!box) return []
    seen.isRead = true
    return [box.index]
  }
}

/** What a receiver is handed, with the same seals, under another owner: whoever had the holders open it would have the name. */
export function copyClaim(chain: Uint8Array, thing: Uint8Array, owner: OwnerKey): Uint8Array {
  const { claim } = decode(query, thing) as Extract<ValueOf<typeof query>, { kind: 'Claim' }>
  const frame = frameIn(thing)
  const copy = signEntry(chain, ENTRY.claim, readEntry(frame).body, owner)
  return encode(query, { kind: 'Claim', claim: Uint8Array.from([...copy, ...claim.subarray(frame.length)]) })
}

export function frameIn(thing: Uint8Array): Uint8Array {
  const { claim } = decode(query, thing) as Extract<ValueOf<typeof query>, { kind: 'Claim' }>
  return writeEntry(decode(entryFrame, claim))
}

/**
 * For tests: the first registry, in place of what a relay keeps of today's. One signer, a block a minute, and everything in memory.
 * It follows the clock that it is given, so a test may let weeks pass.
 */
import { bytesEq, gConcat, hex, NOTHING, unhex } from '../src/base/bytes.ts'
import { ed25519Public, ed25519Sign, randomBytes } from '../src/core/index.ts'
import {
  bookRowOf, bucketOf, canRenew, checkRecord, digest, entryId, isNewer, isWorked, mapKey, NamesTree, NO_HOLD, packLeaves, releaseAt, rowId, sealStatement,
  signerOf, stateHash, T0, tableRow, weigh, type Hold,
} from '../src/registry/index.ts'
import {
  anchorOf, factsHash, genesisPin, renewalWork, resetStatement, rulesHash, savePin, ticketWork, weekAt, type Pin,
} from '../src/names/former/rules/chain.ts'
import { hidden, readBodyOf, renewalKey } from '../src/names/former/rules/entries.ts'
import {
  ask, ASK, conversionsAnswer, genesis, longAnswer, ownQuery, PART, partAnswer, partQuestion, pinTold, relaysQuestion, reset, resetAnswer, resetQuestion,
  rules, rulesAnswer, rulesQuestion, SET, signaturesAnswer, signaturesQuestion, stepAnswer, stepQuestion, tipAnswer, TO, TOLD, TYPE,
  type Place, type Rules, type Spend,
} from '../src/names/former/rules/layouts.ts'
import { coinOf, contextOf, conversionOf, isProven, proofHash, PURPOSE, spendKey, TRANSPARENT, type Purpose } from '../src/names/former/rules/notes.ts'
import { longId } from '../src/names/former/asking.ts'
import { tellRelays } from '../src/names/former/rules/relays.ts'
import { tellTiles } from '../src/names/former/rules/sets.ts'
import { rootOver } from '../src/names/former/rules/trees.ts'
import {
  CAPABILITY, decode, decodeRequest, encode, encodeResponse, type Request, type RequestOf, type Response,
} from '../src/wire/index.ts'
import {
  CODE, decodeWhole, ENTRY, header, lookupAnswer, nameRecord, nameState, OPEN, OWNER_AUTH_SIZE, ownersAnswer, query, readBody, readEntry, receipt,
  WRAP, type Header, type NameState, type Stamp,
} from '../src/wire/names/index.ts'
import type { Client } from '../relay/client.ts'
import { keysFrom, type Keys } from '../relay/keys.ts'
import { Names } from '../relay/names/index.ts'
import type { Peers } from '../relay/names/peers.ts'
import type { RegistryHouse } from '../relay/names/registry.ts'
import type { State } from '../relay/names/state.ts'
import { Stems } from '../relay/names/stems.ts'

type Hex = string

const MINUTE = 60
const HOUR = 3600
/** The first byte of a question about mail. */
const MAIL = 0x07
const DAY = 86_400
const SETTLE = 120
const FOREVER = 2 ** 40
const NONE = new Uint8Array(32)
const EASY = { memoryKiB: 64, passes: 1, difficulty: 2, preBits: 0 }

export const RULES: Rules = {
  isBeta: 1, leastLive: 0, proof: TRANSPARENT, ticket: EASY, renewal: 2, stamp: EASY, ticketGood: 7 * DAY, reveal: 45 * MINUTE, lease: 180 * DAY,
  renewable: 60 * DAY, certificate: 90 * DAY, requestBits: 18,
}

interface Entered {
  id: Hex
  type: number
  frame: Uint8Array
  body: Uint8Array
  auth: Uint8Array
  /** Unix seconds: when a relay took it, and when it goes into a block. */
  at: number
  release: number
}

interface Commit {
  owner: Uint8Array
  name: Uint8Array
  at: number
  isPaid: boolean
}
interface Reveal {
  commit: Commit
  finalAt: number
  state: NameState
  refund: Uint8Array
}

/** What stood when a block was made. The lists only grow, so their lengths say enough. */
interface Made {
  pin: Pin
  names: ReadonlyMap<Hex, NameState>
  sizes: readonly [notes: number, spent: number, coins: number, converted: number]
}

class Refused extends Error {
  readonly code: number
  constructor(code: number) {
    super(`refused: ${code}`)
    this.code = code
  }
}
const demand = (holds: unknown, code: number = CODE.bad): void => {
  if (!holds) throw new Refused(code)
}

export class FirstRegistry {
  /** Unix seconds. */
  readonly now: () => number
  readonly signer = randomBytes(32)
  readonly members: FirstMember[] = []
  genesis: Uint8Array = NOTHING
  /** Refuses whatever is submitted. */
  refusal = 0
  /** Ids of entries that relays take and lose. */
  loses: (type: number) => boolean = () => false
  /** Answers longer than a part come in parts; a test may want that of short ones. */
  readonly parts = new Map<Hex, Uint8Array>()
  /** What was asked, by kind. */
  readonly asked = new Map<string, number>()
  /** Every entry that relays were given, in their order. */
  readonly taken: Entered[] = []
  readonly terms: Rules

  #places: Place[] = []
  #blocks: Made[] = []
  #pool: Entered[] = []
  readonly #names = new Map<Hex, NameState>()
  /** Since the last block. */
  #hasChanged = false
  readonly #lists: Uint8Array[][] = [[], [], [], []]
  readonly #commits = new Map<Hex, Commit>()
  readonly #conversions = new Map<Hex, { coin: Uint8Array; bound: Uint8Array }>()
  #reveals: Reveal[] = []
  #rotations: { at: number; place: Hex; change: Partial<NameState> }[] = []
  readonly #tickets = new Set<Hex>()
  readonly #records = new Map<Hex, Uint8Array>()
  #held: Uint8Array[] = []
  #reset: Uint8Array | undefined
  #resets = 0

  constructor(now: () => number, terms: Partial<Rules> = {}) {
    this.now = now
    this.terms = { ...RULES, ...terms }
  }

  /** One more relay. `keys`: those of a real one. */
  join(keys: Keys = keysFrom(randomBytes(32)), host = `r${this.members.length + 1}.localhost`, port = 1): FirstMember {
    const member = new FirstMember(this, keys, host, port)
    this.members.push(member)
    return member
  }

  /** The first block, with all who joined. Dated back, as clients expect of a network that is there. */
  found(): Uint8Array {
    this.#places = this.members.map(({ keys: { publicKey: key, vote }, host, port }, i) => ({
      row: weigh([tableRow({ key, voteKey: vote.publicKey, operator: `o${i}` })])[0]!, entry: { ...bookRowOf({ key, host, port, keepMailDays: 30 }), group: new Uint8Array(8) },
    }))
    this.genesis = this.#beginning(0)
    this.#blocks = [firstOf(this.genesis)]
    return this.genesis
  }

  #beginning(height: number): Uint8Array {
    const slot = (Math.floor(this.now() / HOUR) - 1) * HOUR
    return encode(genesis, {
      magic: undefined, version: undefined, net: 1, slot, height, signer: ed25519Public(this.signer), resets: this.#resets, difficulty: EASY.difficulty,
      rules: this.terms, relays: this.#places,
    })
  }

  get places(): readonly Place[] {
    return this.#places
  }
  get tip(): Pin {
    this.#grow()
    return this.#blocks.at(-1)!.pin
  }
  state(index: Uint8Array, tier: number): NameState | undefined {
    this.#grow()
    return this.#names.get(hex(mapKey(index, tier)))
  }
  list(set: number): readonly Uint8Array[] {
    this.#grow()
    return this.#lists[set - 1]!
  }

  /** Coins come from elsewhere. */
  mint(key: Uint8Array): void {
    this.#lists[SET.coins - 1]!.push(coinOf(key))
  }
  /** As somebody's payment would. */
  pay(commitment: Uint8Array): void {
    this.#lists[SET.notes - 1]!.push(commitment)
  }

  /** This network ends here. From `notBefore` on another one takes its place. */
  announce(notBefore: number): void {
    const { block, id } = this.tip
    this.#resets++
    const file = this.#beginning(block.height + 1)
    const value = { resets: this.#resets, notBefore, height: block.height, last: id, genesis: file }
    const signature = ed25519Sign(this.signer, ed25519Public(this.signer), resetStatement(gConcat(block.chain, encode(reset, value))))
    this.#reset = ask(resetAnswer, { reset: { kind: 'Reset', reset: value, signature } })
    this.#next = { file, at: notBefore }
  }

  #begin(file: Uint8Array): void {
    this.genesis = file
    this.#old = this.#blocks
    this.#blocks = [firstOf(file)]
    this.#next = undefined
    for (const kept of [this.#names, this.#commits, this.#conversions, this.#tickets, this.#records]) kept.clear()
    for (const list of [this.#pool, this.#reveals, this.#rotations, ...this.#lists]) list.length = 0
  }
  #next: { file: Uint8Array; at: number } | undefined
  /** Of the network before: whoever was away still steps to its end. */
  #old: Made[] = []

  // ── Blocks ─────────────────────────────────────────────────────────────────────────────────────────────────────

  /** Up to now: those that something happens in, and each day's and week's first and last. */
  #grow(): void {
    const now = this.now()
    if (this.#next && now >= this.#next.at) this.#begin(this.#next.file)
    for (;;) {
      const { slot } = this.#blocks.at(-1)!.pin.block
      const last = Math.floor(now / MINUTE) * MINUTE
      if (this.#next || last <= slot) return
      const after = (time: number): number => Math.max(slot + MINUTE, Math.ceil(time / MINUTE) * MINUTE)
      const nextDay = (Math.floor(slot / DAY) + 1) * DAY
      const weekEnd = T0 + (weekAt(slot) + 1) * 7 * DAY - MINUTE
      const events = [
        nextDay, weekEnd > slot ? weekEnd : Infinity, ...this.#pool.map(({ release }) => after(release)), ...this.#reveals.map(({ finalAt }) => after(finalAt)),
        ...this.#rotations.map(({ at }) => after(at)),
      ]
      this.#make(Math.min(last, ...events))
    }
  }

  #make(slot: number): void {
    const { pin: before } = this.#blocks.at(-1)!
    const due = this.#pool.filter(({ release }) => release <= slot).sort((a, b) => a.release - b.release)
    this.#pool = this.#pool.filter((entry) => !due.includes(entry))
    for (const entry of due) {
      try {
        this.#apply(entry, slot)
      } catch (error) {
        if (!(error instanceof Refused)) throw error
      }
    }
    this.#settle(slot)
    const names = this.#hasChanged ? new Map(this.#names) : this.#blocks.at(-1)!.names
    this.#hasChanged = false
    const tree = treeOf(names)
    const heads = this.#lists.map((leaves) => ({ size: leaves.length, root: rootOver(leaves) }))
    const week = weekAt(slot)
    const facts = {
      ...before.facts, anchor: week === before.block.week ? anchorOf(before) : NONE, relays: this.#places.length,
      live: heads[0]!.size - heads[1]!.size, notes: heads[0]!, spent: heads[1]!, coins: heads[2]!, converted: heads[3]!,
    }
    const block: Header = {
      ...before.block, week, height: this.#heightAt(slot), number: before.block.number + 1, slot, parentSlot: before.block.slot, parent: before.id,
      namesRoot: tree.root, names: names.size, rest: factsHash(facts), notesRoot: heads[0]!.root, notesSize: heads[0]!.size, nullifiersRoot: heads[1]!.root,
    }
    const pin = { block, id: digest('block', encode(header, block)), facts }
    this.#blocks.push({ pin, names, sizes: heads.map(({ size }) => size) as unknown as Made['sizes'] })
  }

  #heightAt(slot: number): number {
    const first = this.#blocks[0]!.pin.block
    return first.height + (slot - first.slot) / MINUTE
  }

  #settle(slot: number): void {
    const final = this.#reveals.filter(({ finalAt }) => finalAt <= slot).sort((a, b) => a.commit.at - b.commit.at)
    this.#reveals = this.#reveals.filter((one) => !final.includes(one))
    for (const { commit, state, refund } of final) {
      const place = hex(state.line)
      const held = this.#names.get(place)
      if (held && releaseAt(held.leaseUntil) > slot) {
        if (commit.isPaid) this.#lists[0]!.push(refund)
      } else {
        this.#hasChanged = true
        this.#names.set(place, { ...state, leaseUntil: commit.isPaid ? FOREVER : slot + this.terms.lease, created: this.#heightAt(slot) })
      }
    }
    for (const { at, place, change } of this.#rotations) if (at <= slot) this.#change(place, { ...change, rotationTime: slot })
    this.#rotations = this.#rotations.filter(({ at }) => at > slot)
    for (const record of this.#held.splice(0)) {
      const { index, slot: from } = decodeWhole(nameRecord, record)
      if (from + T0 > slot) {
        this.#held.push(record)
        continue
      }
      const [place, state] = [...this.#names].find(([id]) => [1, 2, 3, 4, 5].some((tier) => hex(mapKey(index, tier)) === id)) ?? []
      const known = place && this.#records.get(place)
      const checked = state && checkRecord(record, index, state)
      if (checked && (!known || isNewer(checked, decodeWhole(nameRecord, known)))) this.#records.set(place!, record)
    }
  }

  #change(place: Hex, change: Partial<NameState>): void {
    this.#hasChanged = true
    this.#names.set(place, { ...this.#names.get(place)!, ...change })
  }

  // ── Entries ────────────────────────────────────────────────────────────────────────────────────────────────────

  #isStamped(key: Uint8Array, { height, number }: Stamp, work = this.terms.stamp): boolean {
    const { pin } = this.#blocks.at(-1)!
    return height === pin.block.week && isWorked({ key, height, block: anchorOf(pin), work }, number)
  }

  /** `isDry`: what a relay checks before it takes an entry. */
  #spend(spend: Spend, purpose: Purpose, context: Uint8Array, proof: Uint8Array, isDry: boolean): void {
    const at = this.#blocks.find(({ pin }) => pin.block.height === spend.height)?.pin
    const statement = { root: spend.root, height: spend.height, nullifier: spend.nullifier, context }
    demand(at && bytesEq(at.facts.notes.root, spend.root), CODE.stale)
    demand(spend.proof === TRANSPARENT && bytesEq(proofHash(proof), spend.proofHash) && isProven(statement, proof))
    demand(this.#isStamped(spendKey(purpose, statement, proof), spend.stamp), CODE.policy)
    demand(!this.#lists[1]!.some((nullifier) => bytesEq(nullifier, spend.nullifier)), CODE.policy)
    if (!isDry) this.#lists[1]!.push(spend.nullifier)
  }

  #apply({ id, type, body, auth, at }: Entered, slot: number, isDry = false): void {
    const { chain } = this.#blocks.at(-1)!.pin.block
    const proof = auth.slice(OWNER_AUTH_SIZE)
    const isOwned = type < TYPE.refresh
    const signer = isOwned ? signerOf(chain, type, body, auth) : undefined
    demand(!isOwned || signer)
    const owned = (place: Uint8Array): [Hex, NameState] => {
      const state = this.#names.get(hex(place))
      demand(state, CODE.policy)
      return [hex(place), state!]
    }
    switch (type) {
      case TYPE.commit: {
        const { name, paid } = readBodyOf(TYPE.commit, body)
        if (paid.kind === 'Note') this.#spend(paid.spend, PURPOSE.claim, contextOf(PURPOSE.claim, name, signer), proof, isDry)
        else {
          const { pin } = this.#blocks.at(-1)!
          const ticket = hex(signer!) + paid.ticket.height
          demand(this.#isStamped(signer!, paid.ticket, ticketWork(pin, this.terms)), CODE.stale)
          demand(!this.#tickets.has(ticket), CODE.policy)
          if (!isDry) this.#tickets.add(ticket)
        }
        if (!isDry) this.#commits.set(id, { owner: signer!, name, at, isPaid: paid.kind === 'Note' })
        return
      }
      case TYPE.reveal: {
        const { commit: of, index, tier, sigma, refund, next, origin, hint } = readBodyOf(TYPE.reveal, body)
        const commit = this.#commits.get(hex(of))
        demand(commit, CODE.policy)
        demand(bytesEq(commit!.owner, signer) && bytesEq(hidden({ index, tier, sigma, refund }), commit!.name))
        // Up to four letters only a voucher pays for.
        demand(tier > 3 || commit!.isPaid)
        const last = commit!.at + SETTLE + this.terms.reveal
        demand(slot <= last + 2 * MINUTE, CODE.policy)
        const state: NameState = {
          ownerKeyHash: signer!, nextKeyHash: next, line: mapKey(index, tier), created: 0, leaseUntil: 0, rotationSerial: 0, certificateSerial: 0,
          certificateEnd: 0, certificateTime: 0, rotationTime: 0, renewKeyHash: NONE, lanes: [], origin, hint,
        }
        if (!isDry) this.#reveals.push({ commit: commit!, finalAt: Math.ceil(last / HOUR) * HOUR, state, refund })
        return
      }
      case TYPE.renew: {
        const { mapKey: place, byRenewer, ticket } = readBodyOf(TYPE.renew, body)
        const [at, state] = owned(place)
        const { pin } = this.#blocks.at(-1)!
        demand(bytesEq(byRenewer ? state.renewKeyHash : state.ownerKeyHash, signer) && canRenew(state.leaseUntil, slot), CODE.policy)
        demand(this.#isStamped(renewalKey(signer!, place), ticket, renewalWork(pin, this.terms)), CODE.stale)
        if (!isDry) this.#change(at, { leaseUntil: state.leaseUntil + this.terms.lease })
        return
      }
      case TYPE.perpetuate: {
        const { mapKey: place, spend } = readBodyOf(TYPE.perpetuate, body)
        const [at, state] = owned(place)
        demand(bytesEq(state.ownerKeyHash, signer), CODE.policy)
        this.#spend(spend, PURPOSE.perpetuate, contextOf(PURPOSE.perpetuate, place, signer), proof, isDry)
        if (!isDry) this.#change(at, { leaseUntil: FOREVER })
        return
      }
      case TYPE.rotate: {
        const { mapKey: place, serial, owner, next, origin, hint } = readBodyOf(TYPE.rotate, body)
        const [at, state] = owned(place)
        const isDue = slot - state.rotationTime >= HOUR && !this.#rotations.some((other) => other.place === at)
        demand(bytesEq(state.nextKeyHash, signer) && serial > state.rotationSerial && isDue, CODE.policy)
        const change = {
          ownerKeyHash: owner, nextKeyHash: next, rotationSerial: serial, origin, hint, lanes: [], renewKeyHash: NONE, certificateEnd: 0,
        }
        if (!isDry) this.#rotations.push({ at: (Math.floor(slot / HOUR) + 1) * HOUR, place: at, change })
        return
      }
      case TYPE.certificate: {
        const { mapKey: place, serial, notAfter, renewKeyHash, lanes } = readBody(ENTRY.certificate, body)
        const [at, state] = owned(place)
        const isDue = serial > state.certificateSerial && slot - state.certificateTime >= HOUR
        demand(bytesEq(state.ownerKeyHash, signer) && isDue, CODE.policy)
        if (!isDry) this.#change(at, { certificateSerial: serial, certificateEnd: notAfter, certificateTime: slot, lanes, renewKeyHash })
        return
      }
      case TYPE.refresh: {
        const { spend, commitment } = readBodyOf(TYPE.refresh, body)
        this.#spend(spend, PURPOSE.refresh, contextOf(PURPOSE.refresh, commitment), auth, isDry)
        if (!isDry) this.#lists[0]!.push(commitment)
        return
      }
      case TYPE.convert: {
        const { coin, bound, stamp } = readBodyOf(TYPE.convert, body)
        const has = (set: number): boolean => this.#lists[set - 1]!.some((leaf) => bytesEq(leaf, coin))
        demand(has(SET.coins) && !has(SET.converted) && this.#isStamped(bound, stamp), CODE.policy)
        if (!isDry) this.#conversions.set(id, { coin, bound })
        return
      }
      case TYPE.converted: {
        const { commit, key, commitment, sigma } = readBodyOf(TYPE.converted, body)
        const open = this.#conversions.get(hex(commit))
        demand(open, CODE.policy)
        demand(bytesEq(coinOf(key), open!.coin) && bytesEq(conversionOf(key, commitment, sigma), open!.bound))
        if (isDry) return
        for (const [other, { coin }] of this.#conversions) if (bytesEq(coin, open!.coin)) this.#conversions.delete(other)
        this.#lists[3]!.push(open!.coin)
        this.#lists[0]!.push(commitment)
        return
      }
      default: throw new Refused(CODE.unsupported)
    }
  }

  /** Gives the relay's signed receipt, or two bytes that say why there is none. */
  submit(frame: Uint8Array, { kind, a, b }: Hold, keys: Keys): Uint8Array {
    this.#grow()
    const now = Math.floor(this.now())
    const id = entryId(frame)
    const { type, body, auth } = readEntry(frame.slice())
    const release = kind === 2 ? (Math.floor(now / HOUR) + 1) * HOUR : kind === 1 ? now + Math.min(a, b) : now
    const entered: Entered = { id: hex(id), type, frame, body, auth, at: now, release }
    try {
      demand(!this.refusal, this.refusal)
      // What is held is judged when it goes.
      if (!this.taken.some((other) => other.id === entered.id)) {
        if (kind === 0) this.#apply(entered, now, true)
        this.taken.push(entered)
        if (!this.loses(type)) this.#pool.push(entered)
      }
    } catch (error) {
      if (error instanceof Refused) return Uint8Array.of(0, error.code)
      throw error
    }
    const { chain } = this.#blocks.at(-1)!.pin.block
    const unsigned = encode(receipt, { form: undefined, row: rowId({ key: keys.publicKey }), claim: id, time: now - T0, signature: new Uint8Array(64) }).subarray(0, -64)
    return gConcat(unsigned, ed25519Sign(keys.vote.secret, keys.vote.publicKey, digest('receipt', chain, unsigned)))
  }

  // ── Answers ────────────────────────────────────────────────────────────────────────────────────────────────────

  #note(kind: string): void {
    this.asked.set(kind, (this.asked.get(kind) ?? 0) + 1)
  }

  open(type: number, body: Uint8Array): { type: number; body: Uint8Array } {
    this.#grow()
    this.#note(`open ${type}`)
    const refuse = (code: number) => ({ type: OPEN.refusal, body: Uint8Array.of(0, code) })
    switch (type) {
      case ASK.tip: {
        const { block, id } = this.#blocks.at(-1)!.pin
        return { type: TOLD.tip, body: ask(tipAnswer, { height: block.height, hard: block.height, id, time: block.slot }) }
      }
      case ASK.step: {
        const { have, to } = decodeWhole(stepQuestion, body)
        const next = this.#stepFrom(have < this.#blocks[0]!.pin.block.height ? this.#old : this.#blocks, have, to)
        return { type: TOLD.step, body: ask(stepAnswer, { step: next ? { kind: 'Step', bytes: savePin(next) } : { kind: 'None' } }) }
      }
      case ASK.signatures: {
        const { block } = decodeWhole(signaturesQuestion, body)
        return { type: TOLD.signatures, body: ask(signaturesAnswer, { signatures: [ed25519Sign(this.signer, ed25519Public(this.signer), sealStatement(block))] }) }
      }
      case ASK.relays: {
        const { root, places } = decodeWhole(relaysQuestion, body)
        return bytesEq(root, this.#blocks.at(-1)!.pin.block.table) ? { type: TOLD.relays, body: tellRelays(this.#places, places) } : refuse(CODE.stale)
      }
      case ASK.rules: {
        const bytes = encode(rules, this.terms)
        return bytesEq(decodeWhole(rulesQuestion, body).hash, rulesHash(bytes)) ? this.#inParts({ type: TOLD.rules, body: ask(rulesAnswer, { rules: bytes }) }) : refuse(CODE.stale)
      }
      case ASK.part: {
        const { id, at } = decodeWhole(partQuestion, body)
        const whole = this.parts.get(hex(id))
        if (!whole) return refuse(CODE.stale)
        return { type: TOLD.part, body: ask(partAnswer, { id, at, parts: Math.ceil(whole.length / PART), part: whole.slice(at * PART, (at + 1) * PART) }) }
      }
      case ASK.pin:
        decodeWhole(pinTold, body)
        return { type: TOLD.heard, body: Uint8Array.of(1, 1) }
      case ASK.reset: {
        const { resets } = decodeWhole(resetQuestion, body)
        return this.#inParts({ type: TOLD.reset, body: this.#reset && resets < this.#resets ? this.#reset : ask(resetAnswer, { reset: { kind: 'None' } }) })
      }
      default: return refuse(CODE.unsupported)
    }
  }

  #inParts(answer: { type: number; body: Uint8Array }): { type: number; body: Uint8Array } {
    if (answer.body.length <= PART) return answer
    const id = longId(answer.body)
    this.parts.set(hex(id), answer.body)
    return { type: TOLD.long, body: ask(longAnswer, { id, parts: Math.ceil(answer.body.length / PART) }) }
  }

  #stepFrom(blocks: readonly Made[], have: number, to: number): Pin | undefined {
    const after = blocks.map(({ pin }) => pin).filter(({ block }) => block.height > have)
    const newest = after.at(-1)
    if (to === TO.tip || !newest) return newest
    if (to === TO.day) return after.findLast(({ block: { slot, parentSlot } }) => Math.floor(slot / DAY) > Math.floor(parentSlot / DAY))
    // The last block of the first week that is over.
    const week = after[0]!.block.week
    return week < newest.block.week ? after.findLast(({ block }) => block.week === week) : undefined
  }

  answer(asked: Uint8Array, keys: Keys): Uint8Array {
    this.#grow()
    if (asked[0]! >= 0x40) return this.#own(asked)
    const question = decode(query, asked)
    this.#note(question.kind)
    switch (question.kind) {
      case 'Lookup': {
        const at = this.#blocks.find(({ pin }) => pin.block.height === question.height)
        return at ? this.#lookup(at, question.mapKey) : Uint8Array.of(0, CODE.stale)
      }
      case 'Owners': return this.#owners(question)
      case 'Submit': return this.submit(question.entry.slice(), NO_HOLD, keys)
      default: return Uint8Array.of(0, CODE.unsupported)
    }
  }

  #own(asked: Uint8Array): Uint8Array {
    const question = decode(ownQuery, asked)
    this.#note(question.kind)
    if (question.kind === 'Conversions') return encode(conversionsAnswer, { coins: [...this.#conversions.values()].map(({ coin }) => coin).sort() })
    const { pin, sizes } = this.#blocks.at(-1)!
    return tellTiles(pin.id, question.set, this.#lists[question.set - 1]!.slice(0, sizes[question.set - 1]), question.from, question.count)
  }

  #lookup({ pin, names }: Made, key: Uint8Array): Uint8Array {
    const state = names.get(hex(key))
    const record = this.#records.get(hex(key))
    return encode(lookupAnswer, {
      form: undefined, header: encode(header, pin.block), certificate: NOTHING, bucket: bucketAround(names, key), path: treeOf(names).path(bucketOf(key)),
      state: state ? encode(nameState, state) : NOTHING, records: state && record ? [record] : [],
    })
  }

  #owners({ after }: { after: Uint8Array }): Uint8Array {
    const rows = [...this.#names].map(([id, { ownerKeyHash, hint }]) => ({ place: hex(ownerKeyHash) + id, ownerKeyHash, mapKey: unhex(id), hint }))
      .filter(({ place }) => place > hex(after)).sort((a, b) => (a.place < b.place ? -1 : 1))
    return encode(ownersAnswer, { bits: 0, more: rows.length > 2 ? 1 : 0, rows: rows.slice(0, 2) })
  }

  take(thing: Uint8Array, hold: Hold, keys: Keys): Uint8Array {
    const brought = decode(query, thing)
    if (brought.kind === 'Submit') return this.submit(brought.entry.slice(), hold, keys)
    if (brought.kind === 'Record') this.#held.push(brought.record.slice())
    return new Uint8Array(2)
  }
}

const firstOf = (file: Uint8Array): Made => ({ pin: genesisPin(file), names: new Map(), sizes: [0, 0, 0, 0] })

const trees = new WeakMap<ReadonlyMap<Hex, NameState>, NamesTree>()
const bucketAround = (names: ReadonlyMap<Hex, NameState>, key: Uint8Array) => {
  const start = hex(key.subarray(0, 2))
  return [...names.keys()].filter((id) => id.startsWith(start)).sort().map((id) => ({ mapKey: unhex(id), hash: stateHash(encode(nameState, names.get(id)!)) }))
}
function treeOf(names: ReadonlyMap<Hex, NameState>): NamesTree {
  let tree = trees.get(names)
  if (!tree) {
    tree = new NamesTree()
    tree.set(new Map([...names.keys()].map((id) => [Number.parseInt(id.slice(0, 4), 16), packLeaves(bucketAround(names, unhex(id)))])))
    trees.set(names, tree)
  }
  return tree
}

/** One relay of it. Handed to a real one it answers in place of its registry; alone it answers whoever calls it. */
export class FirstMember {
  readonly #registry: FirstRegistry
  readonly keys: Keys
  readonly host: string
  readonly port: number
  readonly #stems: Stems
  #mail: RegistryHouse['mail'] | undefined

  constructor(registry: FirstRegistry, keys: Keys, host: string, port: number) {
    this.#registry = registry
    this.keys = keys
    this.host = host
    this.port = port
    const peer = (key: Uint8Array): FirstMember | undefined => registry.members.find((other) => bytesEq(other.keys.publicKey, key))
    const peers = {
      isLinked: (key: Uint8Array) => !!peer(key), cell: async (key: Uint8Array, cell: Uint8Array) => peer(key)?.stems.open(cell, { takes: () => true }),
      ask: async (key: Uint8Array) => peer(key)?.stems.ownKey(),
    }
    const state = { get rows() { return registry.places.map(({ row }) => row) } }
    this.#stems = new Stems(state as unknown as State, keys, peers as unknown as Peers, {
      // Mail that somebody must not be seen to ask for travels the same way.
      answer: async (asked) => (asked[0] === MAIL ? await this.#mail?.(asked.slice(1)) ?? Uint8Array.of(0, CODE.policy) : registry.answer(asked, keys)), take: async (thing, hold) => registry.take(thing, hold, keys),
    }, () => Math.floor(registry.now()))
  }

  get stems(): Stems {
    return this.#stems
  }

  /** In place of a real relay's registry. What it passes on to others is none of this one's business. */
  inRelay(house: RegistryHouse): Pick<Names, keyof Names> {
    const none = new Names(house)
    this.#mail = house.mail
    const { Names: open, Stem } = this.handlers
    return {
      offers: CAPABILITY.names, handlers: { Names: { ...open, price: {}, isApart: true }, Stem: { ...Stem, price: {}, isApart: true } }, goods: none.goods, stores: [],
      heard() {}, async begin() {}, async expire() {}, async stop() {},
    }
  }

  readonly handlers = {
    Names: {
      answer: async ({ type, body }: RequestOf<'Names'>): Promise<Response> => ({ kind: 'Names', version: WRAP, ...this.#registry.open(type, body) }),
    },
    Stem: { answer: (request: RequestOf<'Stem'>, client: Client): Promise<Response> => this.#stems.answer(request, client) },
  }

  /** As a socket would: what comes unasked goes to `heard`. */
  async rpc(bytes: Uint8Array, heard: (push: Uint8Array) => void): Promise<Uint8Array> {
    const request: Request = decodeRequest(bytes)
    const client = { push: (answer: Response) => heard(encodeResponse(answer)) } as unknown as Client
    if (request.kind === 'Names') return encodeResponse(await this.handlers.Names.answer(request))
    if (request.kind === 'Stem') return encodeResponse(await this.handlers.Stem.answer(request, client))
    return encodeResponse({ kind: 'Ok' })
  }
}

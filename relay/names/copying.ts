/**
 * A relay that lacks more than the last blocks takes the state of another one. It believes nothing of it: signers stand behind
 * the tables and the newest line block, and every part is checked against that block.
 */
import { bytesEq, gConcat, hex, unhex } from '../../src/base/bytes.ts'
import {
  aboveRow, areSorted, blockId, bookHash, bucketHash, checkCertificate, leavesIn, Refusal, stateHash, tableHash, weekOf, type Leaf,
} from '../../src/registry/index.ts'
import { grow, noteHash, plainHash, rootOf, sealedLeaf } from '../../src/registry/money/index.ts'
import { decode, encode, type Field, type ValueOf } from '../../src/wire/index.ts'
import { BLOCK, decodeWhole, header, turnAnswer, type Header } from '../../src/wire/names/index.ts'
import { MAX_BESIDE } from './draft.ts'
import { buckets, head, leavesPart, MAX_ENTRIES, MAX_LEAVES, names, restPart, type Message } from './messages.ts'
import { MoneyDraft, rootsOf } from './money/draft.ts'
import { breathe } from './pace.ts'
import type { Peers } from './peers.ts'
import { restHash, writeRest } from './rest.ts'
import { weekAfter, type State } from './state.ts'

const ROW = 256
/** Buckets asked for at once: as many come as fit. */
const AT_ONCE = 256
const MAX_REST = 128 * 2 ** 20
/** The other relay goes on meanwhile, and each time less is left: so many rounds may bring nothing. */
const MAX_IDLE = 50
/** Names that one question is about, and questions under way: an answer holds some 120. */
const NAMES_AT_ONCE = 120
const BESIDE = 8
/** Notes take a quarter of a millisecond each, on the thread that serves mail. */
const HASHED_AT_ONCE = 20
/** One that answers a byte at a time would keep this relay from signing for years. Names that came stay, and the next relay gives the rest. */
const MAX_MS = 600_000

// What is given

export async function partOf(state: State, message: Message): Promise<Uint8Array | undefined> {
  await state.settled()
  if (!state.isWhole) return undefined
  switch (message.kind) {
    case 'Head': return encode(head, { header: state.head.block, certificate: state.head.certificate })
    case 'Turn': return state.turn(message.week)
    case 'Row': return state.row(message.group)
    case 'Book': return state.book
    case 'Rest': {
      const whole = writeRest(state.rest)
      return encode(restPart, { head: state.head.id, size: whole.length, bytes: whole.subarray(message.from, message.from + MAX_ENTRIES) })
    }
    case 'Leaves': return encode(leavesPart, state.money.since(message.notes, message.nullifiers, MAX_LEAVES))
    case 'Buckets': {
      const some: ValueOf<typeof buckets> = []
      let left = MAX_ENTRIES
      for (const [i, bucket] of message.buckets.entries()) {
        const names = state.bucket(bucket).subarray(i ? 0 : message.from)
        const size = names.length + (i ? 0 : message.from)
        if (i && names.length > left) break
        some.push({ bucket, size, names: names.subarray(0, left) })
        left -= names.length + 16
        if (left < 0) break
      }
      return encode(buckets, some)
    }
    case 'Names': {
      const some: Uint8Array[] = []
      let left = MAX_ENTRIES
      for (const mapKey of message.mapKeys) {
        const known = state.stateOf(mapKey) ?? new Uint8Array(0)
        if ((left -= known.length + 2) < 0) break
        some.push(known)
      }
      return encode(names, some)
    }
    default: return undefined
  }
}

// What is taken

class Copy {
  #until: number
  #idle = 0

  constructor(private readonly state: State, private readonly peers: Peers, private readonly from: Uint8Array, private readonly now: () => number) {
    this.#until = now() + MAX_MS
  }

  async run(): Promise<void> {
    const { state } = this
    await this.#walk()
    while (this.#idle++ < MAX_IDLE) {
      const { header: block, certificate } = await this.#ask({ kind: 'Head' }, head)
      const isNewer = block.height > state.head.block.height
      if (!isNewer && state.isWhole) return
      const rows = state.table(block.week)
      if (!rows || !bytesEq(block.chain, state.chain)) throw new Refusal('copy', 'Chain')
      // The first block of all needs nobody's word.
      if (!bytesEq(blockId(block), state.head.id) || block.height) checkCertificate('copy', rows, blockId(block), certificate)
      await this.#takeNames(block)
      if (!bytesEq(aboveRow(state.row()), block.namesRoot)) continue
      const rest = block.height ? await this.#rest(block) : writeRest(state.rest)
      const book = rest && (bytesEq(bookHash(state.book), block.book) ? state.book : await this.#whole({ kind: 'Book' }))
      const money = book && (await this.#money(block))
      // The week may have ended since the walk.
      if (!state.table(weekAfter(block))) await this.#walk()
      if (!state.table(weekAfter(block))) continue
      if (money && bytesEq(bookHash(book), block.book)) return state.adopt(block, certificate.slice(), rest, book, money)
    }
    throw new Refusal('copy', 'Moving')
  }

  /** From table to table: each week's signers name the next. */
  async #walk(): Promise<void> {
    const { state } = this
    for (let { week } = state; ;) {
      const answer = await this.peers.ask(this.from, { kind: 'Turn', week })
      if (!answer) return
      const { header: bytes, certificate, rows } = decodeWhole(turnAnswer, answer)
      const block = decode(header, bytes)
      const isTurn = block.week === week && (block.flags & BLOCK.turn) !== 0 && weekOf(block.slot) > week && bytesEq(block.chain, state.chain)
      if (!isTurn || !bytesEq(tableHash(rows), block.nextTable)) throw new Refusal('copy', 'Turn')
      checkCertificate('copy', state.table(week)!, blockId(block), certificate)
      await state.adoptTurn(answer)
      week = weekOf(block.slot)
    }
  }

  /** What the other relay changed since `block` does not fit it and is left for the next round. */
  async #takeNames(block: Header): Promise<void> {
    const { state } = this
    const theirs = await this.#whole({ kind: 'Row' })
    if (theirs.length !== ROW * 32 || !bytesEq(aboveRow(theirs), block.namesRoot)) return
    const ours = state.row()
    for (let group = 0; group < ROW; group++) {
      const above = theirs.subarray(group * 32, group * 32 + 32)
      if (bytesEq(above, ours.subarray(group * 32, group * 32 + 32))) continue
      const below = await this.#whole({ kind: 'Row', group })
      if (below.length !== ROW * 32 || !bytesEq(aboveRow(below), above)) continue
      const own = state.row(group)
      const hashes = new Map<number, Uint8Array>()
      for (let i = 0; i < ROW; i++) {
        const hash = below.subarray(i * 32, i * 32 + 32)
        if (!bytesEq(hash, own.subarray(i * 32, i * 32 + 32))) hashes.set(group * ROW + i, hash)
      }
      await this.#takeBuckets(hashes)
    }
  }

  async #takeBuckets(hashes: Map<number, Uint8Array>): Promise<void> {
    while (hashes.size) {
      const given = await this.#buckets([...hashes.keys()].slice(0, AT_ONCE))
      const good = given.filter(({ bucket, names }) => areSorted(names) && bytesEq(hashes.get(bucket), bucketHash(names)))
      for (const { bucket } of given) if (!hashes.delete(bucket)) throw new Refusal('copy', 'Bucket')
      if (!given.length) return
      await this.#takeChanges(good.map(({ bucket, names }) => changeOf(this.state.bucket(bucket), names)))
    }
  }

  /** Which names stand there. */
  async #buckets(asked: number[]): Promise<{ bucket: number; names: Uint8Array }[]> {
    const [first, ...others] = await this.#ask({ kind: 'Buckets', buckets: asked, from: 0 }, buckets)
    if (!first) return []
    const parts = [first.names]
    for (let from = first.names.length; from < first.size;) {
      const [next] = await this.#ask({ kind: 'Buckets', buckets: [first.bucket], from }, buckets)
      if (!next?.names.length || first.size > MAX_BESIDE * 64) throw new Refusal('copy', 'Bucket')
      parts.push(next.names)
      from += next.names.length
    }
    return [{ bucket: first.bucket, names: gConcat(...parts) }, ...others]
  }

  /** What came is written in small parts: when the other relay breaks off, the next one gives the rest. */
  async #takeChanges(changes: readonly { news: readonly Leaf[]; gone: readonly Uint8Array[] }[]): Promise<void> {
    const missing = changes.flatMap(({ news }) => news)
    const gone = changes.flatMap((change) => change.gone)
    if (gone.length) await this.state.learn([], gone)
    while (missing.length) {
      const lots = Array.from({ length: BESIDE }, () => missing.splice(0, NAMES_AT_ONCE)).filter((lot) => lot.length)
      await Promise.all(lots.map(async (lot) => {
        const given = await this.#ask({ kind: 'Names', mapKeys: lot.map(({ mapKey }) => mapKey) }, names)
        // One that has changed since comes with the next round.
        const came = given.flatMap((state, i) => (bytesEq(lot[i]?.hash, stateHash(state)) ? [{ mapKey: lot[i]!.mapKey, state }] : []))
        if (came.length) await this.state.learn(came)
        if (came.length) this.#idle = 0
      }))
    }
  }

  /** All that was paid since, up to just this block. Each turn on the way is certified too: what was paid before it stays when this copy breaks off. */
  async #money(block: Header): Promise<MoneyDraft | undefined> {
    const turns = [...this.#turns()]
    const own = rootsOf(this.state.money.edges)
    const isCertified = [this.state.head.block, ...turns.map(({ header }) => header)].some((known) =>
      (['notesRoot', 'encRoot', 'nullifiersRoot'] as const).every((root) => bytesEq(known[root], own[root])))
    // Nothing could ever follow on logs that no signer stands behind.
    if (!isCertified) await this.state.forgetMoney()
    for (const { header, certificate } of turns) {
      if (header.height >= block.height || header.notesSize <= this.state.money.edges.notes.size) continue
      const draft = await this.#moneyUpTo(header)
      if (!draft) return undefined
      await this.state.learnMoney(header, certificate, draft)
      this.#idle = 0
    }
    return this.#moneyUpTo(block)
  }

  *#turns(): Iterable<{ header: Header; certificate: Uint8Array }> {
    const { state } = this
    for (let week = state.firstWeek, turn = state.turn(week); turn; turn = state.turn(week)) {
      const { header: bytes, certificate } = decodeWhole(turnAnswer, turn)
      const block = decode(header, bytes)
      yield { header: block, certificate: certificate.slice() }
      week = weekOf(block.slot)
    }
  }

  async #moneyUpTo(block: Header): Promise<MoneyDraft | undefined> {
    const { money } = this.state
    const draft = new MoneyDraft(money)
    let { notes, sealed, nullifiers } = money.edges
    for (;;) {
      const missing = block.notesSize - notes.size
      const isSpent = () => bytesEq(rootOf(plainHash(), nullifiers), block.nullifiersRoot)
      if (missing < 0) return undefined
      if (missing === 0 && isSpent()) {
        return bytesEq(rootOf(noteHash(), notes), block.notesRoot) && bytesEq(rootOf(plainHash(), sealed), block.encRoot) ? draft : undefined
      }
      const given = await this.#ask({ kind: 'Leaves', notes: notes.size, nullifiers: nullifiers.size }, leavesPart)
      const began = this.now()
      const some = given.notes.slice(0, missing).map((leaf) => ({ commitment: leaf.slice(0, 32), sealed: leaf.slice(32) }))
      draft.notes.push(...some)
      for (let at = 0; at < some.length; at += HASHED_AT_ONCE) {
        notes = grow(noteHash(), notes, some.slice(at, at + HASHED_AT_ONCE).map(({ commitment }) => commitment))
        await breathe()
      }
      sealed = grow(plainHash(), sealed, some.map((note) => sealedLeaf(note.sealed)))
      // Only the root tells where this block's end.
      const before = nullifiers.size
      for (const nullifier of given.nullifiers) {
        if (isSpent()) break
        draft.nullifiers.push(nullifier.slice())
        nullifiers = grow(plainHash(), nullifiers, [nullifier.slice()])
      }
      // What this relay does itself is no delay of the other one.
      this.#until += this.now() - began
      // Each payment spends two notes and makes two.
      if ((!some.length && nullifiers.size === before) || nullifiers.size > block.notesSize) return undefined
    }
  }

  async #rest(block: Header): Promise<Uint8Array | undefined> {
    const parts: Uint8Array[] = []
    for (let at = 0, size = 1; at < size;) {
      const part = await this.#ask({ kind: 'Rest', from: at }, restPart)
      if (!bytesEq(part.head, blockId(block)) || !part.bytes.length || part.size > MAX_REST) return undefined
      parts.push(part.bytes)
      at += part.bytes.length
      size = part.size
    }
    const whole = Uint8Array.from(Buffer.concat(parts))
    return bytesEq(restHash(whole), block.rest) ? whole : undefined
  }

  async #ask<T>(message: Message, field: Field<T>): Promise<T> {
    return decode(field, await this.#whole(message))
  }

  async #whole(message: Message): Promise<Uint8Array> {
    if (this.now() > this.#until) throw new Refusal('copy', 'Slow')
    const answer = await this.peers.ask(this.from, message)
    if (!answer) throw new Refusal('copy', 'Silent')
    return answer
  }
}

/** What makes one bucket of the other. */
function changeOf(from: Uint8Array, to: Uint8Array): { news: Leaf[]; gone: Uint8Array[] } {
  const before = new Map(leavesIn(from).map(({ mapKey, hash }) => [hex(mapKey), hash]))
  const news = leavesIn(to).filter(({ mapKey, hash }) => {
    const name = hex(mapKey)
    const isKnown = bytesEq(before.get(name), hash)
    before.delete(name)
    return !isKnown
  })
  return { news, gone: [...before.keys()].map(unhex) }
}

/** Brings the state to the newest line that the other relay can prove. Nothing else may write to it meanwhile. */
export const copyState = (state: State, peers: Peers, from: Uint8Array, now = Date.now): Promise<void> => new Copy(state, peers, from, now).run()

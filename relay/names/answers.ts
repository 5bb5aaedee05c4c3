/** What this relay answers about the registry: openly to whoever is connected, and under seal to whoever asks through another relay. */
import { bytesEq, gConcat, hex } from '../../src/base/bytes.ts'
import { answerId, beginningOf, bookHash, fitsCell, NET, pieceOf, type Hold } from '../../src/registry/index.ts'
import { decode, encode, WireError, type Response } from '../../src/wire/index.ts'
import {
  bookAnswer, CODE, decodeWhole, directoryQuestion, headAnswer, header, lookupAnswer, n16, nameState, OPEN, ownersAnswer, query,
  signersQuestion, WRAP, type Query,
} from '../../src/wire/names/index.ts'
import type { Share } from '../shares.ts'
import { recordKey, type Store } from '../store.ts'
import type { Intake } from './intake.ts'
import type { Records } from './records.ts'
import type { Requests } from './requests.ts'
import type { State } from './state.ts'

/**
 * Serves both as a two-byte refusal and, in #owners, as the start of a key, where ranges need the
 * high byte first.
 */
const code = (value: number): Uint8Array => encode(n16, value)
/** The form of `SIGNERS` that asks for the turn of a week. */
const TURN = 3
/**
 * The most rows in one page. #rows gathers one more, so a 372nd row shows that another page
 * follows.
 */
const MAX_OWNERS = 371
/** So many rows hide whom a search is for. */
const LEAST_OWNERS = 64

/** Nobody asks for these: senders do not even ask for a receipt. */
const said = (isTaken: boolean): Uint8Array => code(isTaken ? 0 : CODE.policy)

const begin = { version: undefined, net: NET }

/** As a nameless client is answered, for the few requests of mail that may come under seal. */
export type AskMail = (request: Uint8Array) => Promise<Uint8Array | undefined>

export interface AnswersHouse {
  state: State
  intake: Intake
  records: Records
  requests: Requests
  /**
   * Undefined from here reaches the asker as CODE.policy.
   */
  mail: AskMail
  /** Unix seconds. */
  now(): number
  /**
   * Gets the errors that the asker sees only as CODE.busy.
   */
  trouble(error: unknown): void
  store: Store
}

/** An answer that fits no cell is fetched within seconds. */
const KEEP_LONG_S = 60
/**
 * Bounds the sum of all long answers kept at once, 33,554,432 bytes, with the one about to be
 * added.
 */
const MAX_LONG_BYTES = 32 * 2 ** 20

/**
 * Has three ways in: open for plain questions, answer for sealed ones, and take for things
 * brought, which answer also uses for four of its kinds. Failures come back as codes instead of
 * being thrown. The only state held here is #long, filled by #inCells and read by #piece, so
 * pieces must be asked of the relay that began the answer.
 */
export class NameAnswers {
  /** Answers that are fetched in pieces, by their ids. */
  readonly #long = new Map<string, { answer: Uint8Array; until: number }>()

  constructor(private readonly house: AnswersHouse) {}

  // Open questions

  async open(version: number, type: number, body: Uint8Array): Promise<Response> {
    // Wholeness is read only after this wait, so that it describes the settled state.
    await this.house.state.settled()
    const isWhole = this.house.state.isWhole
    const answer = version !== WRAP ? CODE.unsupported : isWhole ? this.#open(type, body) : CODE.busy
    // A number is a refusal code; anything else already carries its own type and body.
    return typeof answer === 'number'
      ? { kind: 'Names', version: WRAP, type: OPEN.refusal, body: code(answer) }
      : { kind: 'Names', version: WRAP, ...answer }
  }

  /**
   * Runs without awaiting, so the head or book it reads cannot change halfway through an answer.
   */
  #open(type: number, body: Uint8Array): { type: number; body: Uint8Array } | number {
    const { state } = this.house
    try {
      if (type === OPEN.signers) {
        const { net, form, week } = decodeWhole(signersQuestion, body)
        // Another net, another form and a week without a turn all end as the same stale refusal.
        const turn = net === NET && form === TURN ? state.turn(week) : undefined
        return turn ? { type: OPEN.signersAnswer, body: turn } : CODE.stale
      }
      if (type !== OPEN.directory) return CODE.unsupported
      const { net, what } = decodeWhole(directoryQuestion, body)
      if (net !== NET) return CODE.unsupported
      if (what.kind === 'Head') {
        const { block, certificate } = state.head
        return { type: OPEN.directoryAnswer, body: encode(headAnswer, { ...begin, header: encode(header, block), certificate }) }
      }
      // The book goes out only to someone who names its present hash; a hash of any other book is
      // stale.
      if (!bytesEq(what.hash, bookHash(state.book))) return CODE.stale
      return { type: OPEN.directoryAnswer, body: encode(bookAnswer, { ...begin, book: state.book }) }
    } catch {
      return CODE.bad
    }
  }

  // Sealed ones

  /** Two bytes are a refusal. */
  async answer(asked: Uint8Array, entry?: Share): Promise<Uint8Array> {
    try {
      // The await keeps a rejection inside this try; a bare return would let it pass the catch.
      return await this.#answer(asked, entry)
    } catch (error) {
      // Wire errors count as a malformed question and are not reported as trouble.
      if (error instanceof WireError) return code(CODE.bad)
      this.house.trouble(error)
      return code(CODE.busy)
    }
  }

  async #answer(asked: Uint8Array, entry?: Share): Promise<Uint8Array> {
    // Unreadable bytes are refused before any waiting on the state.
    const question = read(asked)
    if (!question) return code(CODE.bad)
    await this.house.state.settled()
    if (!this.house.state.isWhole) return code(CODE.busy)
    switch (question.kind) {
      // Lookups alone go through #inCells; the other kinds are returned as they come.
      case 'Lookup': return this.#inCells(await this.#lookup(question))
      case 'Piece': return this.#piece(question)
      case 'Owners': return this.#owners(question)
      case 'Tiles': return this.house.state.money.answer(question)
      case 'Mail': return (await this.house.mail(question.request)) ?? code(CODE.policy)
      case 'Drain': return this.house.requests.drain(question, entry)
      case 'Record':
      case 'Request':
      case 'Claim':
      // take reads the bytes again itself, so it gets them as asked, with a hold of zeros.
      case 'Submit': return this.take(asked, { kind: 0, a: 0, b: 0 }, entry)
      default: return code(CODE.unsupported)
    }
  }

  /** Only its beginning, where it fits no cell. */
  #inCells(answer: Uint8Array): Uint8Array {
    if (fitsCell(answer)) return answer
    const now = this.house.now()
    // Expired answers are dropped here, when another long one begins. One kept at second 0 has
    // until 60 and goes at 60 or later. Deleting from a Map while walking it is allowed.
    for (const [id, { until }] of this.#long) if (until <= now) this.#long.delete(id)
    const id = answerId(answer)
    // The sum starts from the new answer's length. If the same answer is already kept it is
    // counted twice, which is why the next line lets a known id through whatever the sum.
    const kept = [...this.#long.values()].reduce((sum, one) => sum + one.answer.length, answer.length)
    if (!this.#long.has(hex(id)) && kept > MAX_LONG_BYTES) return code(CODE.busy)
    // Asking again for the same bytes finds the same id, so this renews the time and adds no
    // second copy.
    this.#long.set(hex(id), { answer, until: now + KEEP_LONG_S })
    return beginningOf(answer, id)
  }

  #piece({ id, from }: Extract<Query, { kind: 'Piece' }>): Uint8Array {
    const known = this.#long.get(hex(id))
    // An unknown or dropped id and an offset at or past the end are both stale; the asker has to
    // begin again.
    return known && from < known.answer.length ? pieceOf(known.answer, from) : code(CODE.stale)
  }

  /** Something to keep or to pass on. The answer is a receipt, or says why there is none. */
  async take(thing: Uint8Array, hold: Hold, entry?: Share): Promise<Uint8Array> {
    try {
      return await this.#take(thing, hold, entry)
    } catch (error) {
      // Here every error is trouble and busy, wire errors too, so answer's own catch never sees
      // one from take.
      this.house.trouble(error)
      return code(CODE.busy)
    }
  }

  async #take(thing: Uint8Array, hold: Hold, entry?: Share): Promise<Uint8Array> {
    const brought = read(thing)
    // The kind is undefined when the bytes could not be read, which gives bad; a readable question
    // of another kind, such as Lookup, gives unsupported.
    switch (brought?.kind) {
      case 'Claim': return this.house.intake.claim(brought.claim, hold, entry)
      case 'Submit': return this.house.intake.submit(brought.entry, hold, entry)
      case 'Record': return said(await this.house.records.bring(brought.record, hold, entry))
      case 'Request': return said(await this.house.requests.bring(brought, thing, hold, entry))
      case undefined: return code(CODE.bad)
      default: return code(CODE.unsupported)
    }
  }

  async #lookup({ height, mapKey, held }: Extract<Query, { kind: 'Lookup' }>): Promise<Uint8Array> {
    const { state } = this.house
    const { block, certificate } = state.head
    // The asker has seen a later block than this relay's head, so an answer from here would be
    // behind.
    if (height > block.height) return code(CODE.stale)
    // Head, proof and name are taken with no await between them, so they belong to one state; the
    // records are fetched after.
    const { bucket, path } = state.proof(mapKey)
    const known = state.name(mapKey)
    const records = await this.house.records.of(mapKey, known, held)
    return encode(lookupAnswer, {
      form: undefined, header: encode(header, block), certificate, bucket, path, state: known ? encode(nameState, known) : new Uint8Array(0),
      records,
    })
  }

  /** A page of the index of owners, from one prefix of their key hashes on. */
  async #owners({ bits, prefix, after }: Extract<Query, { kind: 'Owners' }>): Promise<Uint8Array> {
    // The cursor is empty for a first page, or an owner key hash and a map key of 32 bytes each.
    if (bits > 16 || (after.length !== 0 && after.length !== 64)) return code(CODE.bad)
    // Gives the key range of a bucket. Width 12 with prefix 0xabc0 runs from 0xabc0 up to 0xabd0.
    const within = (width: number): [from: Uint8Array, to: Uint8Array] => {
      const first = width ? (prefix >>> (16 - width)) << (16 - width) : 0
      const end = first + 2 ** (16 - width)
      // The last bucket ends at 0x10000, which two bytes cannot hold, so the next letter closes
      // the range: width 2 with 0xc000 runs up to 'p'.
      return [recordKey('o', code(first)), end > 0xffff ? recordKey('p') : recordKey('o', code(end))]
    }
    // Later pages are cut from the same bucket as the first one.
    let width = bits
    // Counted from the bucket's start even when a cursor is given; counting from the cursor would
    // widen the bucket on a short last page.
    let rows = await this.#rows(...within(width))
    // Each bit dropped doubles the range: 0xabc0 at width 11 reaches 0xabe0. At width 0 the whole
    // index is taken, even with fewer than 64 rows.
    while (width > 0 && rows.length < LEAST_OWNERS) rows = await this.#rows(...within(--width))
    // A zero byte after the last key makes the smallest key beyond it, so that row is not sent
    // twice.
    if (after.length) rows = await this.#rows(gConcat(recordKey('o', after), Uint8Array.of(0)), within(width)[1])
    // The width really used is sent back, since it may be smaller than the bits asked for.
    return encode(ownersAnswer, { bits: width, more: rows.length > MAX_OWNERS ? 1 : 0, rows: rows.slice(0, MAX_OWNERS) })
  }

  async #rows(from: Uint8Array, to: Uint8Array) {
    const rows: { ownerKeyHash: Uint8Array; mapKey: Uint8Array; hint: Uint8Array }[] = []
    for await (const some of this.house.store.between(from, to, 2 ** 16)) {
      for (const [key, hint] of some) {
        // A key is one letter, 32 bytes of owner key hash, then the map key.
        rows.push({ ownerKeyHash: key.slice(1, 33), mapKey: key.slice(33), hint: hint.slice() })
        // Leaving the loop early also ends the store's iteration.
        if (rows.length > MAX_OWNERS) return rows
      }
    }
    return rows
  }
}

function read(from: Uint8Array): Query | undefined {
  try {
    return decode(query, from)
  } catch {
    // Both callers turn this into CODE.bad.
    return undefined
  }
}

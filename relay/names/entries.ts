/** Whether an entry may stand in a block: everything about it that does not depend on what other entries do. */
import { bytesEq, hex } from '../../src/base/bytes.ts'
import { ed25519Verify } from '../../src/core/index.ts'
import { entryId, entryStatement, isWorked, needed, ownerIn, signerOf, stampKey } from '../../src/registry/index.ts'
import {
  CLAIM_REFUSAL, CODE, ENTRY, MAX_HOLDERS, OWNER_AUTH_SIZE, readBody, readEntry, ROW, type ClaimBody, type Entry, type Row, type Stamp, type Work,
} from '../../src/wire/names/index.ts'
import type { Share } from '../shares.ts'
import { checker } from './money/checker.ts'
import { isPlausible, numbersOf, proofIn, readPayment } from './money/payments.ts'
import { isChange, ROLL_AUTH_SIZE, signerIn } from './rolls.ts'
import type { State } from './state.ts'

/** From its stamp's block to the block that an entry stands in, in seconds. */
const STAMP_S = { claim: 1320, other: 3600 }
/** A receiver keeps a minute for the way. */
const TAKEN_S = 1260
const MAX_CHECKED = 20_000
/** Proofs from clients under way at once: blocks wait for the same thread, and a leader has five seconds. */
const MAX_PROOFS_AT_DOOR = 8

export class Entries {
  /** What proved itself once: each relay sees the same entry several times. */
  readonly #checked = new Set<string>()
  /** From clients, by what their work was done over, the proof with it. Of the payment alone nothing is remembered: it may be copied from an honest one. */
  readonly #badAtDoor = new Set<string>()
  #proofsAtDoor = 0

  constructor(private readonly state: State) {}

  /** The same with the proof of a payment, which takes a tenth of a second. */
  async faultIn(frame: Uint8Array, slot: number, maxAge = STAMP_S): Promise<number | undefined> {
    const fault = this.fault(frame, slot, maxAge)
    const payment = fault === undefined ? readPayment(frame) : undefined
    if (!payment) return fault
    const proven = `proof of ${hex(entryId(frame))}`
    if (this.#checked.has(proven)) return undefined
    const numbers = numbersOf(frame, payment, this.state)
    if (!numbers || !(await checker.check(proofIn(frame), numbers))) return frame[0] === ENTRY.claim ? CLAIM_REFUSAL.BadPayment : CODE.bad
    remember(this.#checked, proven)
    return undefined
  }

  /** For an entry from outside: nothing when it holds, else why not, in the code of its kind. */
  fault(frame: Uint8Array, slot: number, maxAge = STAMP_S): number | undefined {
    let entry: Entry
    try {
      entry = readEntry(frame)
      switch (entry.type) {
        case ENTRY.claim: return this.#claim(frame, entry, slot, maxAge.claim)
        case ENTRY.key: return readBody(ENTRY.key, entry.body) && !entry.auth.length ? undefined : CODE.bad
        case ENTRY.alive:
        case ENTRY.certificate: return this.#owned(frame, entry, entry.type, slot, maxAge.other)
        case ENTRY.payment: return this.#payment(frame, entry, slot, maxAge.other)
        case ENTRY.roll: return this.#roll(frame, entry)
        default: return CODE.bad
      }
    } catch {
      return frame[0] === ENTRY.claim ? CLAIM_REFUSAL.Malformed : CODE.bad
    }
  }

  /**
   * For what a client hands in: it must still reach a block in time. One stamp pays for one check of a proof: whoever hands in
   * the same bad one without end would keep the thread that checks from everybody's payments.
   */
  async faultAtDoor(frame: Uint8Array, now: number, from?: Share): Promise<number | undefined> {
    const maxAge = { ...STAMP_S, claim: TAKEN_S }
    const fault = this.fault(frame, now, maxAge)
    if (fault !== undefined || !readPayment(frame)) return fault
    const isClaim = frame[0] === ENTRY.claim
    const { type, body, auth } = readEntry(frame)
    // Not by its own id: whoever claims can sign the same in many ways.
    const id = hex(stampKey(type, body, isClaim ? ownerIn(auth) : undefined))
    if (this.#badAtDoor.has(id)) return isClaim ? CLAIM_REFUSAL.BadPayment : CODE.bad
    if (this.#proofsAtDoor >= MAX_PROOFS_AT_DOOR || (from && !from.takes('payment', 1))) return isClaim ? CLAIM_REFUSAL.Busy : CODE.busy
    this.#proofsAtDoor++
    try {
      const found = await this.faultIn(frame, now, maxAge)
      if (found !== undefined) remember(this.#badAtDoor, id)
      return found
    } finally {
      this.#proofsAtDoor--
    }
  }

  #claim(frame: Uint8Array, { type, body: bytes, auth }: Entry, slot: number, maxAge: number): number | undefined {
    const body = readBody(ENTRY.claim, bytes)
    const { week, stamp } = body
    if (week !== this.state.week && week !== this.state.lastWeek) return CLAIM_REFUSAL.StaleCe
    const line = this.state.line(stamp.height)
    if (!line) return stamp.height > this.state.head.block.height ? CLAIM_REFUSAL.Busy : CLAIM_REFUSAL.StaleCe
    if (slot - line.slot > maxAge) return CLAIM_REFUSAL.StaleCe
    if (!areHolders(body, this.state.table(week)!)) return CLAIM_REFUSAL.BadHolder
    const payment = readPayment(frame)
    if (!payment && auth.length !== OWNER_AUTH_SIZE) return CLAIM_REFUSAL.BadPayment
    return this.#once(frame, () => {
      const owner = signerOf(this.state.chain, type, bytes, auth)
      if (!owner) return CLAIM_REFUSAL.BadSignature
      const { claimWork, entryWork } = this.state.genesis
      if (!isStamped(stampKey(type, bytes, owner), stamp, line.id, payment ? entryWork : claimWork)) return CLAIM_REFUSAL.MinWork
      return !payment || isPlausible(frame, payment, this.state) ? undefined : CLAIM_REFUSAL.BadPayment
    })
  }

  #payment(frame: Uint8Array, { type, body: bytes }: Entry, slot: number, maxAge: number): number | undefined {
    const body = readBody(ENTRY.payment, bytes)
    const line = this.state.line(body.stamp.height)
    if (!line || slot - line.slot > maxAge || !this.state.line(body.height)) return CODE.stale
    return this.#once(frame, () => {
      if (!isStamped(stampKey(type, bytes), body.stamp, line.id, this.state.genesis.entryWork)) return CODE.policy
      return isPlausible(frame, body, this.state) ? undefined : CODE.bad
    })
  }

  #owned(frame: Uint8Array, { body: bytes, auth }: Entry, type: typeof ENTRY.alive | typeof ENTRY.certificate, slot: number, maxAge: number) {
    const body = readBody(type, bytes)
    const line = this.state.line(body.stamp.height)
    if (!line || slot - line.slot > maxAge) return CODE.stale
    if ('block' in body && !bytesEq(body.block, line.id)) return CODE.stale
    return this.#once(frame, () => {
      if (auth.length !== OWNER_AUTH_SIZE || !signerOf(this.state.chain, type, bytes, auth)) return CODE.bad
      return isStamped(stampKey(type, bytes), body.stamp, line.id, this.state.genesis.entryWork) ? undefined : CODE.policy
    })
  }

  #roll(frame: Uint8Array, { type, body: bytes, auth }: Entry): number | undefined {
    const { week, changes } = readBody(ENTRY.roll, bytes)
    const signer = signerIn(auth)
    const isSigner = week === this.state.week && this.state.rows.some(({ voteKey }) => bytesEq(voteKey, signer))
    if (!isSigner || auth.length !== ROLL_AUTH_SIZE || !changes.every(isChange)) return CODE.bad
    return this.#once(frame, () => (ed25519Verify(signer, auth.subarray(32), entryStatement(this.state.chain, type, bytes)) ? undefined : CODE.bad))
  }

  #once(frame: Uint8Array, check: () => number | undefined): number | undefined {
    const id = hex(entryId(frame))
    if (this.#checked.has(id)) return undefined
    const fault = check()
    if (fault === undefined) remember(this.#checked, id)
    return fault
  }
}

const isStamped = (key: Uint8Array, { height, number }: Stamp, block: Uint8Array, work: Work): boolean =>
  isWorked({ key, height, block, work }, number)

function remember(known: Set<string>, what: string): void {
  known.add(what)
  if (known.size > MAX_CHECKED) known.delete(known.values().next().value!)
}

/** One relay of each operator, among those with weight, and no more than half of them may be silent. */
function areHolders({ holders: { need, shares } }: ClaimBody, rows: readonly Row[]): boolean {
  const present = rows.filter(({ weight, flags }) => weight > 0 && !(flags & ROW.inactive))
  const operators = new Set(present.map(({ operator }) => hex(operator)))
  const named = shares.flatMap(({ row }) => (present.includes(rows[row]!) ? [hex(rows[row]!.operator)] : []))
  return shares.length === Math.min(operators.size, MAX_HOLDERS) && need === needed(shares.length) && new Set(named).size === shares.length
}

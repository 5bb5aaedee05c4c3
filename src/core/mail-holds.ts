/**
 * Delivery v2 hold marks. Relays keep mail for some weeks, and longer where a mark asks for it. The plan knows which
 * mailboxes are to be marked and when; each mark is paid for with work.
 */
import { exactly, gConcat, hex } from '../base/bytes.ts'
import { DAY_MS, HOUR_MS } from '../base/time.ts'
import {
  bigEndian, count, decode, encode, encodeRequest, fixed, flag, HOLD_SURGE_MAX, HOLD_WORK_BITS, holdMark, holdWork, list, record,
  u32, u8, utf8, type ValueOf,
} from '../wire/index.ts'
import { grind, randomFraction } from './binding.ts'
import { blob } from './blobs.ts'
import { CoreObject } from './objects.ts'

/** How long a mailbox is held from the moment it was last planned: no envelope lives much longer. */
const TERM_MS = 90 * DAY_MS
const MAX_PLANNED = 4096
const MAX_WORK_BITS = 30

function checkBits(bits: number): void {
  if (!Number.isInteger(bits) || bits < HOLD_WORK_BITS || bits > MAX_WORK_BITS) {
    throw new RangeError(`core: a mark of ${bits} bits of work`)
  }
}

/** A mark of `bits` work over the tries from `start` on. The numbers pass 2^32; the same slice always gives the same. */
export function mail2_grind_hold_bits(
  mailbox_id: Uint8Array, until_h: number, bits: number, start: number, iters: number,
): Uint8Array | undefined {
  exactly(mailbox_id, 16, 'mailbox')
  checkBits(bits)
  if (!Number.isSafeInteger(start + iters) || start < 0 || iters < 0) throw new RangeError('core: tries out of range')
  const mark = { mailbox: mailbox_id, untilHour: until_h }
  const work = grind(holdWork(mark), bits, start, iters)
  return work < 0 ? undefined : encode(holdMark, { version: 1, ...mark, work })
}

export function mail2_grind_hold(
  mailbox_id: Uint8Array, until_h: number, surge: number, start: number, iters: number,
): Uint8Array | undefined {
  if (!(surge >= 0 && surge <= HOLD_SURGE_MAX)) throw new RangeError(`core: a surcharge of ${surge} bits`)
  return mail2_grind_hold_bits(mailbox_id, until_h, HOLD_WORK_BITS + surge, start, iters)
}

export const mail2_hold_request = (body: Uint8Array): Uint8Array =>
  encodeRequest({ kind: 'Mail', mail: { kind: 'Hold', mark: decode(holdMark, body) } })

const planned = record({
  mailbox: fixed(16),
  owner: utf8(65_535),
  /** A file's mailbox gets one mark; those of a session are marked again while they stay planned. */
  file: flag,
  /** Work beyond the least. */
  extraBits: u8,
  untilMs: count,
  /** The hour up to which the last mark asks; 0 without one. */
  markedHour: u32,
  dueMs: count,
})
type Planned = ValueOf<typeof planned> & {
  /** Handed out, and neither placed nor failed. Not stored: after a restart nobody works on it. */
  taken?: boolean
}

/** Every save of the account writes the whole plan, of which hardly anything has changed: each entry keeps its bytes. */
const written = new WeakMap<Planned, { as: Planned; bytes: Uint8Array }>()
/** What it is planned for never changes. */
const isSame = (a: Planned, b: Planned): boolean => a.untilMs === b.untilMs && a.dueMs === b.dueMs && a.markedHour === b.markedHour
function bytesOf(each: Planned): Uint8Array {
  let known = written.get(each)
  if (!known || !isSame(known.as, each)) {
    written.set(each, (known = { as: { ...each }, bytes: encode(planned, each) }))
  }
  return known.bytes
}
const remembered: typeof planned = { ...planned, write: (to, each: Planned) => to.raw(bytesOf(each)) }
const dueMark = record({ mailbox: fixed(16), untilHour: bigEndian(4), extraBits: u8 })
const state = blob('hold plan', record({ planned: list(remembered, MAX_PLANNED), invisible: flag }))

/** Moments are whole milliseconds, or they could not be stored. */
const between = (least: number, most: number): number => Math.ceil(least + randomFraction() * (most - least))
/** Long enough that the mailboxes of a lively talk are received and forgotten before they cost work. */
const someDay = (nowMs: number): number => between(nowMs + HOUR_MS, nowMs + 7 * DAY_MS)
/** For what is overdue: soon enough for a short visit, and never all at once. */
const soon = (nowMs: number): number => between(nowMs, nowMs + HOUR_MS)
const termFrom = (nowMs: number): number => Math.ceil(nowMs + TERM_MS)
const hourOf = (ms: number): number => Math.floor(ms / HOUR_MS)

function renewTerm(known: Planned, nowMs: number): void {
  known.untilMs = termFrom(nowMs)
  // Beyond the whole term: noted by a clock that ran ahead.
  if (known.markedHour > hourOf(known.untilMs)) known.markedHour = 0
  if ((known.dueMs <= nowMs || known.dueMs > known.untilMs) && !known.taken) known.dueMs = soon(nowMs)
}

export class Mail2Holds extends CoreObject {
  #planned = new Map<string, Planned>()
  #invisible = false
  #exported: { entries: Uint8Array[]; invisible: boolean; bytes: Uint8Array } | undefined

  constructor() {
    super('Mail2Holds')
  }

  static restore(b: Uint8Array): Mail2Holds {
    const stored = state.read(b.slice())
    const holds = new Mail2Holds()
    holds.#planned = new Map(stored.planned.map((each) => [hex(each.mailbox), each]))
    holds.#invisible = stored.invisible
    return holds
  }

  /** The same array as long as the plan stays the same: not to be changed. */
  export(): Uint8Array {
    this.alive()
    const all = [...this.#planned.values()]
    const entries = all.map(bytesOf)
    const invisible = this.#invisible
    const last = this.#exported
    if (last?.invisible === invisible && last.entries.length === entries.length && entries.every((entry, at) => entry === last.entries[at])) {
      return last.bytes
    }
    const bytes = state.write({ planned: all, invisible })
    this.#exported = { entries, invisible, bytes }
    return bytes
  }

  /** A mailbox of a session, where a frame may come. Planned again, its term starts anew. */
  add(mailbox_id: Uint8Array, owner: string, now_ms: number): boolean {
    this.alive()
    const known = this.#planned.get(hex(mailbox_id))
    if (known) {
      renewTerm(known, now_ms)
      return true
    }
    return this.#plan(mailbox_id, { owner, file: false, extraBits: 0, dueMs: someDay(now_ms) }, now_ms)
  }

  /**
   * As `add` for everything that is planned for sessions, without deriving a mailbox: their keys are dear. Gives the owners who
   * have `each` of theirs planned.
   */
  renew(each: number, now_ms: number): Set<string> {
    this.alive()
    const counts = new Map<string, number>()
    for (const known of this.#planned.values()) {
      if (known.file) continue
      renewTerm(known, now_ms)
      counts.set(known.owner, (counts.get(known.owner) ?? 0) + 1)
    }
    return new Set([...counts].flatMap(([owner, count]) => (count === each ? [owner] : [])))
  }

  addFile(mailbox_id: Uint8Array, owner: string, bits: number, now_ms: number): boolean {
    this.alive()
    checkBits(bits)
    if (this.#invisible || this.#planned.has(hex(mailbox_id))) return false
    return this.#plan(mailbox_id, { owner, file: true, extraBits: bits - HOLD_WORK_BITS, dueMs: Math.floor(now_ms) }, now_ms)
  }

  /** 21 bytes each: the mailbox, the hour, the extra work. None comes again before it was answered. */
  takeDue(now_ms: number): Uint8Array {
    this.alive()
    for (const [key, { untilMs }] of this.#planned) if (untilMs <= now_ms) this.#planned.delete(key)
    const due = this.#open().filter(({ dueMs }) => dueMs <= now_ms)
    for (const each of due) each.taken = true
    return gConcat(...due.map(({ mailbox, untilMs, extraBits }) => encode(dueMark, { mailbox, untilHour: hourOf(untilMs), extraBits })))
  }

  /** Asked right before a mark goes out. */
  maySend(mailbox_id: Uint8Array): boolean {
    this.alive()
    return !this.#invisible && this.#planned.has(hex(mailbox_id))
  }

  sent(mailbox_id: Uint8Array, until_h: number): void {
    this.alive()
    const key = hex(mailbox_id)
    const known = this.#planned.get(key)
    if (!known) return
    if (known.file) {
      this.#planned.delete(key)
      return
    }
    known.taken = false
    known.markedHour = until_h >>> 0
    // Half-way through: whenever its owner goes silent, a mailbox stays held for 40 days at least.
    known.dueMs = Math.max(0, until_h * HOUR_MS - between(40 * DAY_MS, 50 * DAY_MS))
  }

  failed(mailbox_id: Uint8Array, now_ms: number): void {
    this.alive()
    const known = this.#planned.get(hex(mailbox_id))
    if (!known) return
    known.taken = false
    known.dueMs = known.file ? soon(now_ms) : someDay(now_ms)
  }

  remove(mailbox_id: Uint8Array): void {
    this.alive()
    this.#planned.delete(hex(mailbox_id))
  }

  /** -1 while nothing can go. */
  nextDue(): number {
    this.alive()
    const open = this.#open()
    return open.length ? open.reduce((least, { dueMs }) => Math.min(least, dueMs), Infinity) : -1
  }

  get len(): number {
    this.alive()
    return this.#planned.size
  }

  get is_empty(): boolean {
    return this.len === 0
  }

  retainOwners(live: string): void {
    this.alive()
    const owners = new Set(live.split('\n'))
    for (const [key, { owner }] of this.#planned) if (!owners.has(owner)) this.#planned.delete(key)
  }

  /** Marks that fell due while the client was closed go one by one, not in a burst. */
  sessionStart(now_ms: number): void {
    this.#redrawOverdue(now_ms, soon)
  }

  /**
   * Called with the present status again and again: only a change means something. A mark under way when it comes on is
   * given up, and its mailbox falls due again afterwards.
   */
  setInvisible(on: boolean, now_ms: number): void {
    this.alive()
    if (on === this.#invisible) return
    this.#invisible = on
    if (on) for (const each of this.#planned.values()) each.taken = false
    else this.#redrawOverdue(now_ms, someDay)
  }

  protected release(): void {
    this.#planned.clear()
    this.#exported = undefined
  }

  /** What may go: not under way, and with something to gain over the last mark. */
  #open(): Planned[] {
    if (this.#invisible) return []
    return [...this.#planned.values()].filter(({ taken, untilMs, markedHour }) => !taken && hourOf(untilMs) > markedHour)
  }

  #redrawOverdue(nowMs: number, draw: (nowMs: number) => number): void {
    this.alive()
    for (const each of this.#planned.values()) if (each.dueMs <= nowMs && !each.taken) each.dueMs = draw(nowMs)
  }

  #plan(mailbox: Uint8Array, how: Pick<Planned, 'owner' | 'file' | 'extraBits' | 'dueMs'>, nowMs: number): boolean {
    if (this.#planned.size >= MAX_PLANNED) return false
    exactly(mailbox, 16, 'mailbox')
    this.#planned.set(hex(mailbox), { ...how, mailbox: mailbox.slice(), untilMs: termFrom(nowMs), markedHour: 0 })
    return true
  }
}

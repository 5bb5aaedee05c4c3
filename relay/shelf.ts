/**
 * Which boxes hold which envelopes, in memory: a poll asks for 18 boxes, nearly all of them empty, and must cost the same
 * whether a relay keeps ten thousand envelopes or millions. Plain number arrays, some 70 bytes an envelope, so that the
 * garbage collector has nothing to walk through.
 *
 * The envelopes of one box lie next to each other in one chain, oldest date first and then by id: the order in which readers
 * step through a mailbox. So a full one is read a thousand times and never sorted.
 */

/** Names one kept envelope, never 0; it turns stale when that envelope goes, also when its place is taken again. */
export type Handle = number

export interface Label {
  /** Its date. */
  day: number
  /** The first day on which it is no longer kept. */
  until: number
  size: number
}

const BOX = 16
const ID = 16
const MARK = 16
const ID_AT = BOX / 4
const MARK_AT = (BOX + ID) / 4
const WORDS = (BOX + ID + MARK) / 4
const PLACES = 2 ** 26
const NONE = -1
const NOTHING: readonly number[] = []

export class Shelf {
  /** Envelopes held, and their bytes. */
  count = 0
  bytes = 0

  private heads = new Int32Array(1024).fill(NONE)
  private words = new Uint32Array(1024 * WORDS)
  private next = new Int32Array(1024)
  /** 0 marks a free place. */
  private sizes = new Uint32Array(1024)
  private days = new Uint32Array(1024)
  private servedAt = new Uint32Array(1024)
  private serials = new Uint32Array(1024)
  /** Places never used start here; places given back are chained from `free`. */
  private unused = 0
  private free = NONE
  /** The place filled last. At a start everything comes in its order, and the next one belongs behind it. */
  private latest = NONE

  /** `seed` keeps outsiders from choosing ids that all fall into one chain. */
  constructor(private readonly seed: number) {}

  add(box: Uint8Array, id: Uint8Array, mark: Uint8Array, { day, until, size }: Label): Handle {
    if (this.count >= this.heads.length) this.grow()
    const place = this.takePlace()
    write(this.words, place * WORDS, box)
    write(this.words, place * WORDS + ID_AT, id)
    write(this.words, place * WORDS + MARK_AT, mark)
    this.sizes[place] = size
    this.days[place] = (day << 16) | until
    this.servedAt[place] = 0
    this.link(place)
    this.count++
    this.bytes += size
    return this.handle(place)
  }

  /** The envelopes of a box in their order. */
  of(box: Uint8Array): Handle[] {
    return this.places(box).map((place) => this.handle(place))
  }

  /** Up to `most` of those that lie after a place and are still kept: what a reader by place gets next. */
  after(box: Uint8Array, { day, id }: { day: number; id: Uint8Array }, today: number, most: number): Handle[] {
    const found: Handle[] = []
    const words = [0, 4, 8, 12].map((at) => word(id, at))
    const isAfter = (place: number) => {
      const days = (this.days[place]! >>> 16) - day
      if (days) return days > 0
      const differs = words.findIndex((word, i) => this.words[place * WORDS + ID_AT + i] !== word)
      return differs >= 0 && this.words[place * WORDS + ID_AT + differs]! > words[differs]!
    }
    for (const place of this.places(box)) {
      if (!isAfter(place) || (this.days[place]! & 0xffff) <= today) continue
      if (found.push(this.handle(place)) === most) break
    }
    return found
  }

  /** Those of a box that were not handed out since a moment, given in seconds. */
  unserved(box: Uint8Array, since: number, now: number): Handle[] {
    // The clock may have been set back.
    return this.places(box).filter((place) => this.servedAt[place]! <= since || this.servedAt[place]! > now).map((place) => this.handle(place))
  }

  /** Those that carry one of these marks. */
  marked(box: Uint8Array, marks: readonly Uint8Array[]): Handle[] {
    const heads = new Set(marks.map((mark) => word(mark, 0)))
    const isWanted = (place: number) =>
      heads.has(this.words[place * WORDS + MARK_AT]!) && marks.some((mark) => this.holds(place, MARK_AT, mark))
    return this.places(box).filter(isWanted).map((place) => this.handle(place))
  }

  find(box: Uint8Array, id: Uint8Array): Handle | undefined {
    const place = this.places(box).find((place) => this.holds(place, ID_AT, id))
    return place === undefined ? undefined : this.handle(place)
  }

  /** How much lies in a box. */
  measure(box: Uint8Array): { count: number; bytes: number } {
    const places = this.places(box)
    return { count: places.length, bytes: places.reduce((sum, place) => sum + this.sizes[place]!, 0) }
  }

  /** False when the envelope was gone already. */
  remove(handle: Handle): boolean {
    if (!this.has(handle)) return false
    const place = placeOf(handle)
    const chain = this.chainOf(place)
    if (this.heads[chain] === place) this.heads[chain] = this.next[place]!
    else {
      let before = this.heads[chain]!
      while (this.next[before] !== place) before = this.next[before]!
      this.next[before] = this.next[place]!
    }
    this.serials[place] = (this.serials[place]! + 1) % PLACES
    this.next[place] = this.free
    this.free = place
    if (this.latest === place) this.latest = NONE
    this.count--
    this.bytes -= this.sizes[place]!
    this.sizes[place] = 0
    this.words.fill(0, place * WORDS, (place + 1) * WORDS)
    return true
  }

  has(handle: Handle): boolean {
    return this.handle(placeOf(handle)) === handle
  }

  boxOf(handle: Handle): Uint8Array {
    return read(this.words, placeOf(handle) * WORDS)
  }

  idOf(handle: Handle): Uint8Array {
    return read(this.words, placeOf(handle) * WORDS + ID_AT)
  }

  markOf(handle: Handle): Uint8Array {
    return read(this.words, placeOf(handle) * WORDS + MARK_AT)
  }

  labelOf(handle: Handle): Label {
    const place = placeOf(handle)
    const days = this.days[place]!
    return { day: days >>> 16, until: days & 0xffff, size: this.sizes[place]! }
  }

  /** When the envelope was last handed out, in seconds; 0 for never. */
  served(handle: Handle): number {
    return this.servedAt[placeOf(handle)]!
  }

  markServed(handle: Handle, seconds: number): void {
    if (this.has(handle)) this.servedAt[placeOf(handle)] = seconds
  }

  keepUntil(handle: Handle, until: number): void {
    if (this.has(handle)) this.days[placeOf(handle)]! = (this.days[placeOf(handle)]! & 0xffff0000) | until
  }

  setMark(handle: Handle, mark: Uint8Array): void {
    if (this.has(handle)) write(this.words, placeOf(handle) * WORDS + MARK_AT, mark)
  }

  /** Everything whose last day has passed. */
  *outdated(today: number): Generator<Handle> {
    for (let place = 0; place < this.unused; place++) {
      if (this.sizes[place] && (this.days[place]! & 0xffff) <= today) yield this.handle(place)
    }
  }

  *all(): Generator<Handle> {
    for (let place = 0; place < this.unused; place++) if (this.sizes[place]) yield this.handle(place)
  }

  private handle(place: number): Handle {
    return this.serials[place]! * PLACES + place + 1
  }

  /** Nearly every box that is asked for is empty: then this costs one look, and nothing is made. */
  private places(box: Uint8Array): readonly number[] {
    let found: number[] | undefined
    const [a, b, c, d] = [word(box, 0), word(box, 4), word(box, 8), word(box, 12)]
    for (let place = this.heads[this.chain(a, b, c, d)]!; place !== NONE; place = this.next[place]!) {
      const at = place * WORDS
      if (this.words[at] === a && this.words[at + 1] === b && this.words[at + 2] === c && this.words[at + 3] === d) {
        if (found) found.push(place)
        else found = [place]
      } else if (found) break
    }
    return found ?? NOTHING
  }

  private holds(place: number, at: number, bytes: Uint8Array): boolean {
    const from = place * WORDS + at
    return this.words[from] === word(bytes, 0) && this.words[from + 1] === word(bytes, 4)
      && this.words[from + 2] === word(bytes, 8) && this.words[from + 3] === word(bytes, 12)
  }

  /** All of a box id counts: whoever may choose one freely could else keep the part that does. */
  private chain(a: number, b: number, c: number, d: number): number {
    let mixed = this.seed
    for (const part of [a, b, c, d]) {
      mixed = Math.imul(mixed ^ part, 0x9e3779b1)
      mixed ^= mixed >>> 15
    }
    return (Math.imul(mixed, 0x85ebca6b) >>> 7) & (this.heads.length - 1)
  }

  private chainOf(place: number): number {
    const at = place * WORDS
    return this.chain(this.words[at]!, this.words[at + 1]!, this.words[at + 2]!, this.words[at + 3]!)
  }

  /** Into the order of its chain. */
  private link(place: number): void {
    const chain = this.chainOf(place)
    const { latest } = this
    const isNext = latest !== NONE && this.chainOf(latest) === chain && this.compare(latest, place) < 0
    let before = isNext ? latest : NONE
    let after = isNext ? this.next[latest]! : this.heads[chain]!
    while (after !== NONE && this.compare(after, place) < 0) {
      before = after
      after = this.next[after]!
    }
    this.next[place] = after
    if (before === NONE) this.heads[chain] = place
    else this.next[before] = place
    this.latest = place
  }

  private takePlace(): number {
    if (this.free === NONE) return this.unused++
    const place = this.free
    this.free = this.next[place]!
    return place
  }

  /** By box, then by date, then by id. */
  private compare(one: number, other: number): number {
    return this.compareWords(one, other, 0) || (this.days[one]! >>> 16) - (this.days[other]! >>> 16)
      || this.compareWords(one, other, ID_AT)
  }

  private compareWords(one: number, other: number, from: number): number {
    for (let i = from; i < from + 4; i++) {
      const order = this.words[one * WORDS + i]! - this.words[other * WORDS + i]!
      if (order) return order
    }
    return 0
  }

  private grow(): void {
    const size = this.heads.length * 2
    this.words = enlarged(this.words, new Uint32Array(size * WORDS))
    this.next = enlarged(this.next, new Int32Array(size))
    this.sizes = enlarged(this.sizes, new Uint32Array(size))
    this.days = enlarged(this.days, new Uint32Array(size))
    this.servedAt = enlarged(this.servedAt, new Uint32Array(size))
    this.serials = enlarged(this.serials, new Uint32Array(size))
    // Each chain falls into two, and what is taken from its front keeps its order at their ends.
    const chains = this.heads
    this.heads = new Int32Array(size).fill(NONE)
    const ends = new Int32Array(size)
    for (let place of chains) {
      while (place !== NONE) {
        const after = this.next[place]!
        const chain = this.chainOf(place)
        if (this.heads[chain] === NONE) this.heads[chain] = place
        else this.next[ends[chain]!] = place
        ends[chain] = place
        this.next[place] = NONE
        place = after
      }
    }
  }
}

const placeOf = (handle: Handle): number => (handle - 1) % PLACES

/** Big-endian, so that words compare as their bytes do. */
function word(bytes: Uint8Array, at: number): number {
  return ((bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!) >>> 0
}

function write(words: Uint32Array, at: number, bytes: Uint8Array): void {
  for (let i = 0; i < bytes.length; i += 4) words[at + i / 4] = word(bytes, i)
}

function read(words: Uint32Array, at: number): Uint8Array {
  const bytes = new Uint8Array(BOX)
  const view = new DataView(bytes.buffer)
  for (let i = 0; i < 4; i++) view.setUint32(i * 4, words[at + i]!)
  return bytes
}

function enlarged<T extends Uint32Array | Int32Array>(from: T, to: T): T {
  to.set(from)
  return to
}

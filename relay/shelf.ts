/**
 * Which boxes hold which envelopes, in memory: a poll asks for 18 boxes, nearly all of them empty, and must cost the same
 * whether a relay keeps ten thousand envelopes or millions. Plain number arrays, some 50 bytes an envelope, so that the
 * garbage collector has nothing to walk through.
 */

/** Names one kept envelope, never 0; it turns stale when that envelope goes, also when its place is taken again. */
export type Handle = number

export interface Label {
  /** Where it stands among the envelopes of its box: oldest date first. */
  day: number
  /** The first day on which it is no longer kept. */
  until: number
  size: number
  /** The first four bytes of its mark, which spares most looks at the disk. */
  hint: number
}

const BOX = 16
const ID = 16
const WORDS = (BOX + ID) / 4
const PLACES = 2 ** 26
const NONE = -1
const NOTHING: readonly Handle[] = []

export class Shelf {
  /** Envelopes held. */
  count = 0

  private heads = new Int32Array(1024).fill(NONE)
  private words = new Uint32Array(1024 * WORDS)
  private next = new Int32Array(1024)
  /** 0 marks a free place. */
  private sizes = new Uint32Array(1024)
  private days = new Uint32Array(1024)
  private hints = new Uint32Array(1024)
  private servedAt = new Uint32Array(1024)
  private serials = new Uint32Array(1024)
  /** Places never used start here; places given back are chained from `free`. */
  private unused = 0
  private free = NONE

  /** `seed` keeps outsiders from choosing ids that all fall into one chain. */
  constructor(private readonly seed: number) {}

  add(box: Uint8Array, id: Uint8Array, { day, until, size, hint }: Label): Handle {
    if (this.count >= this.heads.length) this.grow()
    const place = this.takePlace()
    write(this.words, place * WORDS, box)
    write(this.words, place * WORDS + BOX / 4, id)
    this.sizes[place] = size
    this.days[place] = (day << 16) | until
    this.hints[place] = hint
    this.servedAt[place] = 0
    this.link(place)
    this.count++
    return this.handle(place)
  }

  /** The envelopes of a box, oldest date first and then by id: the order in which readers step through a mailbox. */
  of(box: Uint8Array): readonly Handle[] {
    let found: number[] | undefined
    const [a, b, c, d] = [word(box, 0), word(box, 4), word(box, 8), word(box, 12)]
    for (let place = this.heads[this.chain(a, b)]!; place !== NONE; place = this.next[place]!) {
      const at = place * WORDS
      if (this.words[at] === a && this.words[at + 1] === b && this.words[at + 2] === c && this.words[at + 3] === d) {
        if (found) found.push(place)
        else found = [place]
      }
    }
    if (!found) return NOTHING
    return found.sort((one, other) => this.compare(one, other)).map((place) => this.handle(place))
  }

  find(box: Uint8Array, id: Uint8Array): Handle | undefined {
    return this.of(box).find((handle) => {
      const at = placeOf(handle) * WORDS + BOX / 4
      return [0, 1, 2, 3].every((i) => this.words[at + i] === word(id, i * 4))
    })
  }

  /** False when the envelope was gone already. */
  remove(handle: Handle): boolean {
    if (!this.has(handle)) return false
    const place = placeOf(handle)
    const chain = this.chain(this.words[place * WORDS]!, this.words[place * WORDS + 1]!)
    if (this.heads[chain] === place) this.heads[chain] = this.next[place]!
    else {
      let before = this.heads[chain]!
      while (this.next[before] !== place) before = this.next[before]!
      this.next[before] = this.next[place]!
    }
    this.serials[place] = (this.serials[place]! + 1) % PLACES
    this.next[place] = this.free
    this.free = place
    this.count--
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
    return read(this.words, placeOf(handle) * WORDS + BOX / 4)
  }

  labelOf(handle: Handle): Label {
    const place = placeOf(handle)
    const days = this.days[place]!
    return { day: days >>> 16, until: days & 0xffff, size: this.sizes[place]!, hint: this.hints[place]! }
  }

  /** When the envelope was last handed out, in seconds; 0 for never. */
  served(handle: Handle): number {
    return this.servedAt[placeOf(handle)]!
  }

  markServed(handle: Handle, seconds: number): void {
    if (this.has(handle)) this.servedAt[placeOf(handle)] = seconds
  }

  /** Everything whose last day has passed. */
  *outdated(today: number): Generator<Handle> {
    for (let place = 0; place < this.unused; place++) {
      if (this.sizes[place] && (this.days[place]! & 0xffff) <= today) yield this.handle(place)
    }
  }

  private handle(place: number): Handle {
    return this.serials[place]! * PLACES + place + 1
  }

  private chain(first: number, second: number): number {
    const mixed = Math.imul(first ^ this.seed, 0x9e3779b1) ^ Math.imul(second + this.seed, 0x85ebca6b)
    return (mixed ^ (mixed >>> 15)) & (this.heads.length - 1)
  }

  private link(place: number): void {
    const chain = this.chain(this.words[place * WORDS]!, this.words[place * WORDS + 1]!)
    this.next[place] = this.heads[chain]!
    this.heads[chain] = place
  }

  private takePlace(): number {
    if (this.free === NONE) return this.unused++
    const place = this.free
    this.free = this.next[place]!
    return place
  }

  private compare(one: number, other: number): number {
    const days = (this.days[one]! >>> 16) - (this.days[other]! >>> 16)
    if (days) return days
    for (let i = BOX / 4; i < WORDS; i++) {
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
    this.hints = enlarged(this.hints, new Uint32Array(size))
    this.servedAt = enlarged(this.servedAt, new Uint32Array(size))
    this.serials = enlarged(this.serials, new Uint32Array(size))
    this.heads = new Int32Array(size).fill(NONE)
    // Only a full table grows, so every place below `unused` is taken.
    for (let place = 0; place < this.unused; place++) this.link(place)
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

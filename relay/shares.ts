/**
 * What strangers may cost this relay, all of it in this one place. Whatever they can make it keep, check or answer is a good in the
 * table below: one address has a share of it, one linked relay has one, and all of them together. What one may still take shrinks as
 * less is left for all, so whoever takes a lot has to stop long before anybody is refused who takes little.
 *
 * People must never feel it. A school with a thousand of them has one address; each writes 200 texts a day, and some send films.
 */
import { hex } from '../src/base/bytes.ts'
import { HOUR_MS, MINUTE_MS } from '../src/base/time.ts'
import { Fading, OfDays, type Level } from './budget.ts'
import type { Limits } from './config.ts'

export type Good =
  /** Any request: whoever asks too much waits. */
  | 'question'
  | 'handshake'
  /** The one thing that costs a relay much more than it costs to ask for. */
  | 'signature check'
  /** Uses up one of somebody's one-time keys. */
  | 'bundle'
  /** Given out: pieces of files, and every large answer. */
  | 'read byte'
  /** A box that other relays are asked for, and one that they ask for here. */
  | 'sought box' | 'followed box'
  /** Of what another relay has. */
  | 'heard line'
  /** Everything is announced anew to a relay that lost its disk. */
  | 'new store'
  /** Newly kept. Those of files have a part of the disk of their own. */
  | Kept
  /** For the registry of names: texts and calls never wait for it. */
  | 'cell' | 'vote' | 'copied part' | 'payment'

/** What lies on the disk, each in a part of its own. */
export type Kept =
  | 'stored byte' | 'file byte'
  /** Kept for a year: letters, posts, and who somebody is. Whoever makes them up fills this part, and not that of texts. */
  | 'lasting byte'
  /** Letters to queues that nobody has registered, and envelopes that nobody signed: anybody may lay them without end. */
  | 'unclaimed byte' | 'unsigned byte'

/** What a request takes from the shares of its sender, before any of its work is done. */
export type Price = Readonly<Partial<Record<Good, number>>>

/** No more than any question does. */
export const LITTLE: Price = {}
export const CHECK: Price = { 'signature check': 1 }
export const QUESTION: Price = { question: 1 }
export const lasting = (bytes: number): Price => ({ 'lasting byte': bytes, 'stored byte': bytes })

export interface Share {
  /** False when too little is left for now; then nothing is taken. */
  takes(good: Good, amount: number): boolean
}

/** Takes a price, or says what there is too little of. */
export function lackingIn(share: Share, price: Price): Good | undefined {
  return (Object.entries(price) as [Good, number][]).find(([good, amount]) => !share.takes(good, amount))?.[0]
}

/** A part of the disk, in bytes. */
export interface DiskPart {
  most(): number
  held(): number
}

type Most = readonly [amount: () => number, ms: number]
const DAY = Infinity
const so = (amount: number, ms: number): Most => [() => amount, ms]
const perSecond = (amount: number): Most => so(amount, 1000)
const perMinute = (amount: number): Most => so(amount, MINUTE_MS)
const perHour = (amount: number): Most => so(amount, HOUR_MS)
const perDay = (amount: number): Most => so(amount, DAY)

/** On a smaller disk an hour's share is that of one of this size: a few films must fit it, and still it shrinks as the disk fills. */
const LEAST_DISK = 2 ** 33

type Whose = 'address' | 'relay' | 'all'

function tableOf(limits: Limits, rooms: Readonly<Record<Kept, DiskPart>>): Readonly<Record<Good, Readonly<Record<Whose, Most>>>> {
  const { questionsPerSecond, handshakesPerMinute, signatureChecksPerMinute, signatureChecksPerSecond, soughtBoxesPerMinute, bundleFetchesPerHour } = limits
  /** What may come in an hour, by the size of its part of the disk. */
  const hourly = (kept: Kept, part: number, most = Infinity): Most => [() => Math.min(most, Math.max(LEAST_DISK, rooms[kept].most()) * part), HOUR_MS]
  // No relay takes more of its own people than the others take of it: honest ones never wait for each other.
  const bytes = (kept: Kept, part = 1 / 128) => ({ address: hourly(kept, part, limits.bytesPerHour), relay: hourly(kept, 1 / 8), all: hourly(kept, 1 / 8) })
  /** Where questions have no limit, these have none. */
  const wordsPerSecond = (amount: number): Most => perSecond(Math.max(amount, questionsPerSecond))
  return {
    'question': { address: perSecond(questionsPerSecond), relay: perSecond(questionsPerSecond), all: perSecond(4 * questionsPerSecond) },
    'handshake': { address: perMinute(handshakesPerMinute), relay: perMinute(handshakesPerMinute), all: perMinute(10 * handshakesPerMinute) },
    'signature check': { address: perMinute(signatureChecksPerMinute), relay: perMinute(signatureChecksPerMinute), all: perSecond(signatureChecksPerSecond) },
    'bundle': { address: perHour(bundleFetchesPerHour), relay: perHour(bundleFetchesPerHour), all: perHour(100 * bundleFetchesPerHour) },
    'read byte': { address: perDay(limits.readBytesPerDay), relay: perDay(Infinity), all: perDay(limits.allReadBytesPerDay) },
    'sought box': { address: perMinute(soughtBoxesPerMinute), relay: perMinute(soughtBoxesPerMinute), all: perHour(limits.allSoughtBoxesPerHour) },
    'followed box': { address: perHour(0), relay: perHour(limits.allSoughtBoxesPerHour), all: perHour(10 * limits.allSoughtBoxesPerHour) },
    // Of one relay a tenth of a core.
    'heard line': { address: perSecond(0), relay: wordsPerSecond(20_000), all: wordsPerSecond(400_000) },
    'new store': { address: perHour(0), relay: perHour(20), all: perHour(1000) },
    'stored byte': bytes('stored byte'),
    'file byte': { address: hourly('file byte', 1 / 10, limits.fileBytesPerHour), relay: hourly('file byte', 1 / 2), all: hourly('file byte', 1 / 2) },
    'lasting byte': bytes('lasting byte', 1 / 256),
    'unclaimed byte': bytes('unclaimed byte'),
    'unsigned byte': bytes('unsigned byte'),
    'cell': { address: perMinute(1200), relay: perSecond(40), all: perSecond(150) },
    'vote': { address: perSecond(0), relay: perSecond(500), all: perSecond(1000) },
    'copied part': { address: perSecond(0), relay: perSecond(50), all: perSecond(100) },
    'payment': { address: perMinute(60), relay: perMinute(120), all: perMinute(300) },
  }
}

/**
 * Things lie here for weeks: whoever took a full share each hour would have filled the disk within days. So whoever laid as much as is
 * still free waits, be it a household or a linked relay, and all who laid less are served.
 */
const LIES_DAYS = 30

/** A sum of a hundred parts of a hundredth is a little more than 1. */
const ROUNDING = 1e-9

export class Shares {
  private readonly table: ReturnType<typeof tableOf>
  private readonly whole = new Map<Good, Level>()
  private readonly addresses = new Map<string, Party>()
  private readonly relays = new Map<string, Party>()
  private connections = 0

  /** `onShort`: somebody was refused because little is left for all, or because they have taken their own share. */
  constructor(
    private readonly limits: Limits, private readonly clock: () => number, private readonly rooms: Readonly<Record<Kept, DiskPart>>,
    readonly onShort: (why: Short) => void,
  ) {
    this.table = tableOf(limits, rooms)
  }

  /**
   * Of one of whom nothing is known: it may be a test, or a proxy that speaks for everybody. What he takes counts for all alone.
   */
  readonly nobody: Share = { takes: (good, amount) => this.hasLeft(good, amount, 0) }

  /** A connection from an address. Nothing when it has its share of them already. */
  enter(address: string | undefined): (Share & { leave(): void }) | undefined {
    const party = address === undefined ? undefined : this.partyOf(this.addresses, networkOf(address), 'address')
    const { connectionsPerAddress, connections } = this.limits
    const isCrowded = (party ? party.connections / connectionsPerAddress : 0) + this.connections / connections >= 1
    if (isCrowded || (party && !party.takes('handshake', 1))) return undefined
    const count = (by: number) => {
      this.connections += by
      if (party) party.connections += by
    }
    count(1)
    return { takes: party ? party.takes : this.nobody.takes, leave: () => count(-1) }
  }

  ofRelay(key: Uint8Array): Share {
    return this.partyOf(this.relays, hex(key), 'relay')
  }

  /** Nothing stays of an address that took nothing lately. */
  forget(): void {
    for (const [name, party] of this.addresses) if (party.isRested()) this.addresses.delete(name)
  }

  /** `own`: which part of his share somebody has then taken. `laid`: which part of the room is his, if all of it still lies there. */
  hasLeft(good: Good, amount: number, own: number, laid = 0): boolean {
    if (!amount) return true
    const disk = (this.rooms as Partial<Record<Good, DiskPart>>)[good]
    // Less than no room may be left: the disk is full of other things.
    const filled = disk ? (disk.held() + amount) / Math.max(0, disk.most()) : 0
    const level = this.levelOf(this.whole, good, 'all')
    const part = amount / this.mostOf(good, 'all')
    // Also where one is no number: nothing of nothing is left.
    if (!(Math.max(own, Math.min(laid, filled)) + Math.max(filled, level.now() + part) <= 1 + ROUNDING)) {
      if (!(filled < NEARLY_FULL)) this.onShort(good as Kept)
      return false
    }
    level.add(part)
    return true
  }

  mostOf(good: Good, whose: Whose): number {
    return this.table[good][whose][0]()
  }

  levelOf<L extends Level>(levels: Map<Good, L>, good: Good, whose: Whose): L {
    const known = levels.get(good)
    if (known) return known
    const [, ms] = this.table[good][whose]
    const level = (ms === DAY ? new OfDays(1, this.clock) : new Fading(ms, this.clock)) as Level as L
    levels.set(good, level)
    return level
  }

  /** Which part of its kind of room so much is. Nothing for what does not lie here. */
  partOfRoom(good: Good, amount: number): number {
    const disk = (this.rooms as Partial<Record<Good, DiskPart>>)[good]
    return disk ? amount / Math.max(1, disk.most()) : 0
  }

  newLaid(): OfDays {
    return new OfDays(LIES_DAYS, this.clock)
  }

  private partyOf(parties: Map<string, Party>, name: string, whose: 'address' | 'relay'): Party {
    const party = parties.get(name) ?? new Party(this, whose)
    parties.set(name, party)
    return party
  }
}

/** Whoever is refused from here on is refused for want of room, and not for what he took. */
const NEARLY_FULL = 0.9

/** Whoever has taken so much of a day's share, or of a kind of room, is refused for that. */
const SPENT = 0.2

/** What there was too little of: a kind of room, or what one address or one linked relay may take. */
export type Short = Kept | 'address' | 'relay'

/** A household that laid less of a kind of room than this is forgotten within hours. */
const MUCH = 0.05

/**
 * All that a relay ever keeps under a network address: which part of its shares it took lately, for some hours at most (of what it
 * reads until midnight, of what it laid for a month if that was much), and nothing of what was asked.
 */
class Party implements Share {
  connections = 0
  private readonly levels = new Map<Good, Fading | OfDays>()
  private readonly laid = new Map<Good, OfDays>()

  constructor(private readonly house: Shares, private readonly whose: 'address' | 'relay') {}

  readonly takes = (good: Good, amount: number): boolean => {
    if (!amount) return true
    const { house, whose } = this
    const level = house.levelOf(this.levels, good, whose)
    const own = level.now() + amount / house.mostOf(good, whose)
    const part = house.partOfRoom(good, amount)
    const laid = part + (this.laid.get(good)?.now() ?? 0)
    if (!house.hasLeft(good, amount, own, laid)) {
      // An hour's share comes back by itself, and few notice.
      if (Math.max(laid, level instanceof OfDays ? own : 0) > SPENT) house.onShort(whose)
      return false
    }
    level.add(amount / house.mostOf(good, whose))
    if (part) this.laid.set(good, (this.laid.get(good) ?? house.newLaid()))
    this.laid.get(good)?.add(part)
    return true
  }

  isRested(): boolean {
    return !this.connections && [...this.levels.values()].every((level) => level.isRested()) && [...this.laid.values()].every((laid) => laid.now() < MUCH)
  }
}

/** One household holds a /56 of IPv6 addresses, which are 256 blocks. */
function networkOf(address: string): string {
  const plain = address.replace(/^::ffff:(?=[\d.]+$)/, '')
  if (!plain.includes(':')) return plain
  const [head = '', tail] = plain.replace(/%.*$/, '').split('::')
  const groups = head ? head.split(':') : []
  const rest = tail ? tail.split(':') : []
  if (tail !== undefined) groups.push(...Array<string>(Math.max(0, 8 - groups.length - rest.length)).fill('0'), ...rest)
  return groups.slice(0, 4).map((group, at) => (parseInt(group, 16) >> (at === 3 ? 8 : 0)).toString(16)).join(':')
}

/**
 * What is proven of the first registry. One verified block, the pin, answers for a whole day: names are looked up at it, so a name
 * that was just taken shows on the next day. Once a day it moves on, in steps that all who are as far behind ask for alike.
 */
import { b64dec, b64enc } from '../../base/base64.ts'
import { bytesEq, dec, enc, gConcat, hex } from '../../base/bytes.ts'
import { DAY_MS, HOUR_MS, MINUTE_MS, now, since } from '../../base/time.ts'
import { randomBytes } from '../../core/index.ts'
import { relayUp } from '../../net/index.ts'
import { GRID_S, mapKey, Refusal, stateUnder, type Head, type Proven } from '../../registry/index.ts'
import { nsIdb } from '../../store/index.ts'
import { decode, encode, list } from '../../wire/index.ts'
import { CODE, n32, query, ROLE, sized, type Row, type Work } from '../../wire/names/index.ts'
import { isWithheld, newestOf, versionsOf } from '../chain/records.ts'
import { nsCapOf } from '../gates.ts'
import { keepField } from '../record.ts'
import type { Dial, Entry } from '../road/entry.ts'
import { offering, placesOf, Trouble, WayOut, type Place } from '../road/index.ts'
import type { Followed } from '../room.ts'
import type { Chain, NamesState, Sync } from '../types.ts'
import { held, question } from './asking.ts'
import {
  applyReset, askReset, finishStep, genesisPin, isUsable, readPin, readReset, readRules, sampleOf, savePin, stepFrom, walkFrom, type Pin,
} from './rules/chain.ts'
import { ask, ASK, pinTold, rulesAnswer, rulesQuestion, stepAnswer, stepQuestion, TO, TOLD, whole, type Rules } from './rules/layouts.ts'
import { askRelays, placesFor, readRelays } from './rules/relays.ts'

type Hex = string

const BLOCK_S = 60
const DAY = 86_400
/** Only a pin this young is told to others, or named as the one to go on from: an older height would tell whose device this is. */
const FRESH_S = 7200
/** The newest block is good for so long, or until the next hour's. */
const TIP_AGAIN_MS = 10 * MINUTE_MS
const HOUR = 3600
const MOST_WEEKS = 64
const MOST_STEPS = 4
const MOST_FAILURES = 10
const USED_MS = 30 * DAY_MS
const LEAST_RECEIVERS = 3

const PIN = 'pin'
const TOLD_PIN = 'pin/told'
const RULES = 'par:'
const RESET = 'reset'
/** What an earlier network's answers are kept under. */
const OLD = ['rc:', RULES]
/** The pin, and the stone in the middle from which all clients of its week go on. */
const kept = list(sized(n32, 4096), 2)

const WHY = ['noEntry', 'netBusy', 'noBlocks', 'noNet', 'clock'] as const

const seconds = (): number => Math.floor(now() / 1000)
/** Certificates of today's form carry a little work. Here it is none. */
const FREE_WORK: Work = { memoryKiB: 8, passes: 1, difficulty: 1, preBits: 0 }

/** A network that begins anew, and what the person had in the one before. */
export interface Reset {
  resets: number
  names: boolean
  vouchers: boolean
}

interface Session {
  begun: Promise<void>
  secret: Uint8Array
  /** The list that `places` were read from. */
  root?: Hex
  places: readonly Place[]
}

export class FirstChain implements Followed {
  readonly road: WayOut
  readonly works = { claim: FREE_WORK, entry: FREE_WORK }
  /** No name is paid in money here: vouchers pay. */
  readonly money = { prices: [0, 0, 0, 0, 0], fees: [0], keptPercent: 0, grants: [], gridS: GRID_S }
  readonly isForked = false
  readonly goesOn = true
  /** Nobody asks for logs of money here. */
  ban(): void {}

  /** Called once another network took the place of this one; gives what the person had there. */
  renewed: (() => Promise<{ names: boolean; vouchers: boolean }>) | undefined

  readonly #moved: () => void
  readonly #sessions = new WeakMap<Entry, Session>()
  #pin: Pin
  #stone: Pin
  #rules: Rules | undefined
  #tip: { pin: Pin; at: number; from: Hex } | undefined
  #stepping: Promise<void> | undefined
  #tipping: Promise<Pin> | undefined
  #known = new Map<Hex, Place>()
  #usedAt = -Infinity
  #failures = 0
  #failure: { why: NonNullable<Sync['errors']>['why']; at: number } | undefined
  /** Milliseconds, once a new beginning was announced. */
  resetAt = 0

  /** `file`: the network's first block, and perhaps the steps that this page's release brings along. */
  static async open(file: string, moved: () => void, dial?: Dial): Promise<FirstChain> {
    const [first, ...walks] = file.trim().split('\n').map((line) => b64dec(line.trim()))
    if (!first?.length) throw new Error('this page knows no network of names')
    const chain = new FirstChain(walks.length ? walkFrom(first, gConcat(...walks), seconds()) : genesisPin(first), moved, dial)
    await chain.#recall()
    return chain
  }

  private constructor(pin: Pin, moved: () => void, dial?: Dial) {
    this.#pin = this.#stone = pin
    this.#moved = moved
    this.road = new WayOut((entry) => (entry ? this.#sessions.get(entry)?.places ?? [] : [...this.#known.values()]), () => this.receivers(), dial, {
      offers: nsCapOf, begin: (entry) => this.#begin(entry),
    })
  }

  // ── The pin ────────────────────────────────────────────────────────────────────────────────────────────────────

  get pin(): Pin {
    return this.#pin
  }
  get rules(): Rules | undefined {
    return this.#rules
  }

  /** In the words of today's registry, for all that both share. */
  get trust(): Chain['trust'] {
    const { block, id } = this.#pin
    return {
      block, chain: block.chain, week: block.week, rows: this.places.map(({ row }) => row),
      pin: { week: block.week, height: block.height, time: block.slot, id },
      /** Answers speak of the pinned block, or of nothing. */
      head: (header): Head => {
        const { block, id } = this.#pin
        if (!bytesEq(header, savePin(this.#pin).subarray(0, header.length))) throw new Refusal('lookup', 'Pin')
        return { block, id, signed: undefined, pct: 100 }
      },
    }
  }

  async #recall(): Promise<void> {
    const stored = await nsIdb.get(PIN)
    try {
      const [pin, stone] = stored ? decode(kept, stored).map(readPin) : []
      // Another genesis: this network was made anew, or the page is another one's. A reset leads on from the page's own.
      const isOurs = pin && (bytesEq(pin.block.chain, this.#pin.block.chain) || pin.facts.resets > this.#pin.facts.resets)
      if (isOurs && (pin.facts.resets > this.#pin.facts.resets || pin.block.height >= this.#pin.block.height)) {
        this.#pin = pin
        this.#stone = stone ?? pin
      }
    } catch {
      // Written by nobody we know: the page's own pin stands.
    }
    const rules = await nsIdb.get(RULES + hex(this.#pin.block.params))
    if (rules) this.#rules = readRules(this.#pin, rules)
  }
  async #keep(): Promise<void> {
    await nsIdb.put(PIN, encode(kept, [savePin(this.#pin), savePin(this.#stone)]))
  }

  /** One block further, or nothing where the entry knows no later one. */
  async #step(entry: Entry, from: Pin, to: number): Promise<Pin | undefined> {
    const answer = await question(entry, ASK.step, ask(stepQuestion, { have: from.block.height, to }), TOLD.step)
    const { step } = held(() => whole(stepAnswer, answer, 'step'))
    if (step.kind === 'None') return undefined
    const next = held(() => stepFrom(from, step.bytes, seconds()))
    const sample = await question(entry, ASK.signatures, sampleOf(next), TOLD.signatures)
    return held(() => finishStep(next, sample))
  }

  async #move(entry: Entry, to: number): Promise<boolean> {
    const isFresh = this.#pin.block.slot + FRESH_S >= seconds()
    const from = !isFresh && this.#stone.block.height < this.#pin.block.height ? this.#stone : this.#pin
    const next = await this.#step(entry, from, to)
    if (!next) return false
    const isAhead = next.block.height > this.#pin.block.height
    const isStone = to === TO.week && next.block.height > this.#stone.block.height
    if (isAhead) this.#pin = next
    if (isStone) this.#stone = next
    if (isAhead || isStone) await this.#keep()
    return isAhead || isStone
  }

  /** Once a day, or when somebody has a reason: `day` looks for the day's block, `tip` for the newest one too. */
  ensure(force?: 'day' | 'tip'): Promise<void> {
    return this.road.by((entry) => this.#ensure(entry, force)).catch((error: unknown) => {
      this.#failures = Math.min(MOST_FAILURES, this.#failures + 1)
      this.#failure = { why: WHY.find((word) => error instanceof Trouble && error.message === word) ?? 'relayBad', at: now() }
      this.#moved()
      throw error
    })
  }
  #ensure(entry: Entry, force?: 'day' | 'tip'): Promise<void> {
    if (!force && isUsable(this.#pin, seconds()) && this.#pin.block.slot + DAY > seconds()) return Promise.resolve()
    return (this.#stepping ??= this.#follow(entry, force).finally(() => (this.#stepping = undefined)))
  }
  async #follow(entry: Entry, force?: 'day' | 'tip'): Promise<void> {
    const all = async (to: number, most: number): Promise<void> => {
      for (let i = 0; i < most && (await this.#move(entry, to)); i++);
    }
    const before = this.#pin.id
    await all(TO.week, MOST_WEEKS)
    await all(TO.day, MOST_STEPS)
    if (force === 'tip') await all(TO.tip, MOST_STEPS)
    if (!isUsable(this.#pin, seconds())) throw new Trouble('stale')
    this.#failures = 0
    this.#failure = undefined
    if (!bytesEq(before, this.#pin.id)) this.#moved()
    await this.#tell(entry)
  }

  /** Each pin once, and only while it is young. Nobody waits for what becomes of it. */
  async #tell(entry: Entry): Promise<void> {
    const { id, block: { height, slot } } = this.#pin
    if (slot + FRESH_S < seconds() || bytesEq(await nsIdb.get(TOLD_PIN), id)) return
    await nsIdb.put(TOLD_PIN, id)
    question(entry, ASK.pin, ask(pinTold, { id, height }), TOLD.heard).catch(() => {})
  }

  /** The newest block: vouchers are read and spent at it, while names stay with the day's. */
  async newest(fresh = false): Promise<Pin> {
    const { chain } = this.#pin.block
    const isGood = !!this.#tip && this.#tip.from === hex(chain) && this.#tip.pin.block.height >= this.#pin.block.height
      && (since(this.#tip.at) < TIP_AGAIN_MS || seconds() < this.#tip.pin.block.slot + HOUR)
    if (isGood && !fresh) return this.#tip!.pin
    return (this.#tipping ??= this.road.by(async (entry) => {
      await this.#ensure(entry)
      const next = await this.#step(entry, this.#pin, TO.tip)
      const pin = next && next.block.height >= this.#pin.block.height ? next : this.#pin
      this.#tip = { pin, at: now(), from: hex(pin.block.chain) }
      return pin
    }).finally(() => (this.#tipping = undefined)))
  }

  /** The registry's rules, once for each change of them. */
  async readRules(): Promise<Rules> {
    return this.#rules ?? this.road.by((entry) => this.#readRules(entry))
  }
  async #readRules(entry: Entry): Promise<Rules> {
    const { params } = this.#pin.block
    const answer = await question(entry, ASK.rules, ask(rulesQuestion, { hash: params }), TOLD.rules)
    const { rules } = held(() => whole(rulesAnswer, answer, 'rules'))
    this.#rules = held(() => readRules(this.#pin, rules))
    await nsIdb.put(RULES + hex(params), rules.slice())
    return this.#rules
  }

  // ── Entries and the relays behind them ─────────────────────────────────────────────────────────────────────────

  /** All ask the same at first: whether the network began anew, and by which rules it goes. Then some relays of its list. */
  async #begin(entry: Entry): Promise<void> {
    let session = this.#sessions.get(entry)
    if (!session) {
      const made: Session = session = { begun: Promise.resolve(), secret: randomBytes(32), places: [] }
      this.#sessions.set(entry, made)
      made.begun = this.#start(entry).catch((error: unknown) => {
        this.#sessions.delete(entry)
        throw error
      })
    }
    await session.begun
    if (session.root !== hex(this.#pin.block.table)) await this.#readPlaces(entry, session)
  }

  async #start(entry: Entry): Promise<void> {
    try {
      await this.#askReset(entry)
    } catch (error) {
      if (error instanceof Trouble && (error.isEntrys || error.code === 'offline')) throw error
      console.info('Zelna: names: no word of a new beginning:', error instanceof Error ? error.message : '')
    }
    await this.#readRules(entry).catch(() => {})
  }

  async #readPlaces(entry: Entry, session: Session): Promise<void> {
    const read = async (pin: Pin): Promise<void> => {
      const wanted = placesFor(session.secret, pin.block.table, pin.facts.relays)
      if (!wanted.length) throw new Trouble('relays', 'directory')
      const answer = await question(entry, ASK.relays, askRelays(pin, wanted), TOLD.relays)
      const found = held(() => readRelays(pin, wanted, answer))
      session.places = placesOf(found.map(({ row }) => row as Row), found.map(({ entry: own }) => own))
      session.root = hex(this.#pin.block.table)
      for (const place of session.places) this.#known.set(place.id, place)
    }
    try {
      await read(this.#pin)
    } catch (error) {
      if (!(error instanceof Trouble) || !['stale', 'relays'].includes(error.code)) throw error
      // The relays of the pinned day are gone, or have written themselves down anew since.
      const next = await this.#step(entry, this.#pin, TO.tip)
      if (!next) throw error
      await read(next)
    }
    this.#moved()
  }

  get places(): readonly Place[] {
    return [...this.#known.values()]
  }
  /** One relay of each operator that may be given something: none that keeps this person's mail, or belongs to one that does. */
  receivers(): Place[] {
    return this.road.farAmong(this.places.filter(({ roles }) => roles & ROLE.keeper))
  }

  // ── Names ──────────────────────────────────────────────────────────────────────────────────────────────────────

  /** From where a shell's window follows this network by itself. */
  known(): Readonly<Record<string, string>> {
    return { pin: b64enc(savePin(this.#pin)), week: b64enc(savePin(this.#stone)) }
  }

  async look(
    { index, tier }: { index: Uint8Array; tier: number },
    { guarded = false, held: before = [], unasked = false }: { guarded?: boolean; held?: readonly Uint8Array[]; unasked?: boolean } = {},
  ): Promise<Proven> {
    if (!unasked) this.use()
    await this.ensure()
    const key = mapKey(index, tier)
    if (guarded) {
      const { proven } = await this.#ask(gConcat(key.subarray(0, 2), randomBytes(30)))
      if (!proven.isIn(key)) return proven
    }
    const first = await this.#ask(key, before)
    let proven = first.proven
    if (isWithheld(proven, index)) {
      const other = await this.#ask(key, before, [first.from]).catch(() => undefined)
      if (other && !isWithheld(other.proven, index)) proven = other.proven
    }
    return { ...proven, records: newestOf([...before, ...proven.records], index, proven.state).map(({ bytes }) => bytes) }
  }

  async #ask(key: Uint8Array, before: readonly Uint8Array[] = [], avoid: readonly Hex[] = []): Promise<{ proven: Proven; from: Hex }> {
    const { trust } = this
    const { answer: proven, from } = await this.road.ask(
      () => encode(query, { kind: 'Lookup', height: trust.pin.height, mapKey: key, held: versionsOf(before) }), { avoid },
      (answer) => {
        if (answer.length === 2) throw new Trouble(answer[1] === CODE.stale ? 'stale' : 'retry')
        return stateUnder(key, answer, (header, certificate) => trust.head(header, certificate, seconds()))
      })
    return { proven, from }
  }

  /** In the shape of any lookup. */
  proveNewest(): Promise<boolean> {
    return this.ensure('day').then(() => true, () => false)
  }
  async prove(): Promise<boolean> {
    this.use()
    return this.ensure().then(() => true, () => false)
  }

  // ── A new beginning ────────────────────────────────────────────────────────────────────────────────────────────

  async #askReset(entry: Entry): Promise<void> {
    const answer = await question(entry, ASK.reset, askReset(this.#pin), TOLD.reset)
    const announced = held(() => readReset(answer))
    if (!announced) return
    for (let isAgain = false; ; isAgain = true) {
      try {
        const next = applyReset(this.#pin, answer, seconds())
        return next && await this.#beginAnew(next)
      } catch (error) {
        const why = error instanceof Refusal ? error.reason : ''
        if (why === 'Early') {
          this.resetAt = announced.notBefore * 1000
          return this.#moved()
        }
        // Whoever stands behind the last block has to come there first.
        if (why !== 'NeedSync' || isAgain) return
        await this.#ensure(entry, 'tip').catch(() => {})
      }
    }
  }

  async #beginAnew(pin: Pin): Promise<void> {
    const lost = await this.renewed?.() ?? { names: false, vouchers: false }
    this.#pin = this.#stone = pin
    this.#rules = undefined
    this.#tip = undefined
    this.#known.clear()
    this.resetAt = 0
    // Whom a name led to is nobody's there.
    keepField('nsPins', {})
    for (const prefix of OLD) for (const key of await nsIdb.keys(prefix) ?? []) await nsIdb.del(key)
    await this.#keep()
    await nsIdb.put(RESET, enc(JSON.stringify({ resets: pin.facts.resets, ...lost } satisfies Reset)))
    this.#moved()
  }

  /** What a person has to be told, once. */
  async reset(): Promise<Reset | undefined> {
    const told = await nsIdb.get(RESET)
    return told ? (JSON.parse(dec(told)) as Reset) : undefined
  }
  async heardReset(): Promise<void> {
    await nsIdb.del(RESET)
  }

  // ── How it stands ──────────────────────────────────────────────────────────────────────────────────────────────

  use(): void {
    if (since(this.#usedAt) >= HOUR_MS) this.#usedAt = now()
  }
  get isUsed(): boolean {
    return since(this.#usedAt) < USED_MS
  }
  get failures(): number {
    return this.#failures
  }
  get isBehind(): boolean {
    return !isUsable(this.#pin, seconds())
  }
  get network(): NamesState['network'] {
    if (!offering(nsCapOf).length) return 'none'
    // Before the first question nobody knows how many there are.
    if (this.#known.size && this.receivers().length < LEAST_RECEIVERS) return 'tooFew'
    return this.isBehind ? 'behind' : 'ready'
  }
  get sync(): Sync {
    const relays = offering(nsCapOf)
    const up = relays.filter(relayUp).length
    const failure = this.#failures ? this.#failure : undefined
    return {
      stage: !up ? 'relays' : this.isBehind ? 'chain' : 'done', relays: { up, of: relays.length }, height: this.#pin.block.height,
      ...(failure ? { errors: { count: this.#failures, lastAgoS: Math.round((now() - failure.at) / 1000), why: failure.why } } : {}),
    }
  }
  /** Unix milliseconds in which a block of this height was made. */
  timeOf(height: number): number {
    const { slot, height: own } = this.#pin.block
    return (slot + (height - own) * BLOCK_S) * 1000
  }
  netMoved(): void {
    const away = this.road.watch()
    if (away !== undefined) this.road.reach.forgive(away)
  }
  close(): void {
    this.road.close()
  }
}

/** Relays that agree, in one process and under one clock, with the lines between them and their disks. */
import { hex } from '../../../src/base/bytes.ts'
import { blockId, chainId, digest, GRID_S, tableHash, weekOf } from '../../../src/registry/index.ts'
import { BLOCK, ROW, type Header, type Row } from '../../../src/wire/names/index.ts'
import { Agreement, type Kept, type OwnVote, type Surroundings, type Tail, type Word } from '../../../relay/names/agree.ts'
import type { BareBlock, Block } from '../../../relay/names/order.ts'
import { Chance, Clock } from '../clock.ts'
import { Claims, type State } from './claims.ts'
import { penOf } from './marks.ts'

export const WEEK_S = 604_800
/** Hours before a turn. */
const START_S = 3000 * WEEK_S - 7200
const NONE = new Uint8Array(32)

/**
 * What outlasts a kill. Runs change it only through the delayed writes of #run.
 */
interface Disk {
  blocks: Map<string, Kept['blocks'][number]>
  own: OwnVote | undefined
  state: State
}

/** One start of a relay. */
export interface Run {
  agreement: Agreement
  claims: Claims
  isAlive: boolean
}

/**
 * A relay's machine: the disk stays while runs come and go. An honest relay has at most the run
 * that start() makes, and words reach it at runs[0]; a liar's runs are picked by twin.
 */
export class PlayedRelay {
  readonly name: string
  disk: Disk
  /** One, or for a liar several, each with a truth of its own. */
  runs: Run[] = []
  /** How far its clock is off, in seconds. */
  skew = 0

  constructor(readonly network: Network, readonly index: number, readonly row: Row) {
    this.name = hex(row.key)
    this.disk = network.emptyDisk()
  }

  get isUp(): boolean {
    return this.runs.length > 0
  }

  start(): void {
    this.network.tell(this, 'starts')
    this.runs.push(this.#run(0, this.disk))
  }

  /** Goes on with two truths, each learned from somebody honest of one half, and bound by nothing that it said before. */
  lie(): void {
    const { network } = this
    this.kill()
    for (const twin of [0, 1]) {
      // With no split in the weather there is no part to match, so both truths begin from an empty
      // disk.
      const friend = network.relays.find((other) => !network.liars.has(other) && network.weather.parts[other.index] === twin)
      const { blocks, state } = friend?.disk ?? network.emptyDisk()
      // The map is copied and the disk object is new, so what a twin writes changes neither the
      // friend's disk nor this relay's own.
      this.runs.push(this.#run(twin, { blocks: new Map(blocks), state, own: { week: 0, number: 0, slot: network.now } }))
    }
  }

  /** Between two instructions: what had not reached the disk is lost. */
  kill(): void {
    if (this.isUp) this.network.tell(this, 'dies')
    // The flag drops writes still under way and timers not yet due; a promise of such a write
    // never settles.
    for (const run of this.runs) {
      run.isAlive = false
      run.agreement.stop()
    }
    this.runs = []
  }

  /**
   * A run that is up goes on with the old disk object, which it holds itself; the empty one counts
   * from the next start.
   */
  loseStore(): void {
    this.network.tell(this, 'loses its store')
    this.disk = this.network.emptyDisk()
  }

  #run(twin: number, disk: Disk): Run {
    const { network, row } = this
    const { clock, chance } = network
    /** In the order handed in, and nothing of it once the relay is dead. */
    let free = 0
    // Each write begins where the one before it ends. If one handed in at 100 ms finds the disk
    // busy until 130 and takes 10, it lands at 140.
    const write = (change: () => void): Promise<void> => new Promise((resolve) => {
      free = Math.max(free, clock.now) + chance.between(2, 40)
      clock.after(free - clock.now, () => {
        if (!run.isAlive) return
        change()
        resolve()
      })
    })
    // Claims and blocks go through the same queue, so a death never leaves a later write of one on
    // the disk without the earlier writes of the other.
    const claims = new Claims(disk.state, network, (state) => write(() => (disk.state = state)))
    const around: Surroundings = {
      key: row.key, genesis: network.genesis, gridS: GRID_S, outcome: claims, pen: penOf(row.voteKey),
      memory: {
        read: async () => ({ blocks: [...disk.blocks.values()], own: disk.own }),
        write: ({ blocks = [], own, gone = [] }) => {
          // Votes are copied when the write is handed in: the agreement may add more before it
          // lands, and those would reach the disk too early.
          const copies = blocks.map(({ block, votes, certificate }) => ({ block, votes: new Map(votes), certificate }))
          // Blocks, removals and the own vote land in one step, so a kill finds either all of them
          // or none. An id that is both written and gone ends up removed.
          return write(() => {
            for (const kept of copies) disk.blocks.set(hex(kept.block.id), kept)
            for (const id of gone) disk.blocks.delete(hex(id))
            if (own) disk.own = own
          })
        },
      },
      now: () => network.now + this.skew,
      // The time is in seconds of this relay's own clock. With a skew of 2 and the network at
      // 1000, a wake for 1010 comes after 8000 ms, when the relay itself reads 1010.
      at: (time, wake) => {
        const event = clock.after((time - network.now - this.skew) * 1000, () => run.isAlive && wake())
        return () => (event.gone = true)
      },
      chance: chance.next,
      say: (word, to) => network.say(this, twin, word, to),
      ask: (to, from) => network.ask(this, twin, to, from),
      fetchState: (from) => network.fetchState(this, twin, from).then((state) => claims.replace(state)),
      mayCheck: () => Promise.resolve(),
      linked: () => network.relays.filter((other) => other !== this && other.isUp && network.reaches(this, other, twin)).map(({ name }) => name),
      log: (line) => network.tell(this, line),
      trouble: (error) => network.troubles.push(error),
    }
    const agreement = new Agreement(around)
    const run: Run = { agreement, claims, isAlive: true }
    // The claims take the block in before the network is told of it. Finality of liars is kept
    // back, so whoever listens there compares honest relays only.
    agreement.final.on((block) => {
      claims.onFinal(block)
      if (!network.liars.has(this)) network.onFinal(this, block)
    })
    void agreement.start().catch(around.trouble)
    return run
  }
}

/** How the lines are just now. Changed by whoever makes trouble. */
export interface Weather {
  /** Of all words. */
  loss: number
  /** In ms. */
  delay: [least: number, most: number]
  /** Relays in different parts do not reach each other. */
  parts: readonly number[]
}

/**
 * With no parts given, each relay's part is undefined, and undefined equals undefined: everybody
 * reaches everybody.
 */
export const FAIR: Weather = { loss: 0, delay: [5, 150], parts: [] }

/**
 * Holds the clock, the lines and the relays. Words, questions and answers pass through #carry,
 * which loses or delays them; reaches() decides at sending who may get them, and #listener picks
 * on arrival which run hears them.
 */
export class Network {
  readonly clock = new Clock(0)
  readonly relays: PlayedRelay[]
  readonly genesis: BareBlock
  readonly troubles: unknown[] = []
  readonly told: string[] = []
  weather = FAIR
  /** Liars hold back and double what they say. */
  readonly liars = new Set<PlayedRelay>()
  /**
   * There is one listener for each of these two: setting it replaces the one before.
   */
  onSaid: (from: PlayedRelay, word: Word) => void = () => {}
  onFinal: (relay: PlayedRelay, block: Block) => void = () => {}
  #slept = START_S
  readonly #shares = new Map<number, Set<number>>()
  readonly #rows: readonly Row[]

  constructor(readonly chance: Chance, count: number, readonly changes: (rows: readonly Row[], week: number) => readonly Row[] = (rows) => rows) {
    const rows = Array.from({ length: count }, (): Row => {
      const key = chance.bytes(32)
      return { key, voteKey: digest('vote', key), weight: 1000, flags: ROW.signs, operator: key.slice(0, 16), room: undefined }
    }).sort((a, b) => Buffer.compare(a.key, b.key))
    // Set before the header is made, since tableOf reads it. The rows are sorted by key, and a
    // relay's index is its place in that order, whatever a week's table looks like.
    this.#rows = rows
    const header: Header = {
      version: undefined, net: 1, flags: BLOCK.line | BLOCK.grid, week: weekOf(START_S), height: 0, number: 0, slot: START_S - 3600, parentSlot: 0,
      chain: chainId(chance.bytes(32)), parent: NONE, table: tableHash(this.tableOf(weekOf(START_S))), nextTable: NONE, book: NONE, namesRoot: NONE, names: 0,
      rest: NONE, params: NONE, entries: digest('entries'), notesRoot: NONE, notesSize: 0, encRoot: NONE, nullifiersRoot: NONE, room: undefined,
    }
    this.genesis = { id: blockId(header), header, entries: [] }
    // Genesis has to exist by now, because each relay asks for an empty disk while it is
    // constructed.
    this.relays = rows.map((row, i) => new PlayedRelay(this, i, row))
  }

  /** Seconds since 1970. */
  get now(): number {
    return this.#slept + this.clock.now / 1000
  }

  /** All machines sleep until then. */
  sleepUntil(time: number): void {
    // Only the time of day leaps, and never backwards; the clock's own milliseconds stay. A timer
    // with 10 s to go before the sleep still has 10 s to go after it.
    this.#slept = Math.max(this.#slept, time - this.clock.now / 1000)
  }

  pass(seconds: number): Promise<void> {
    return this.clock.run(this.clock.now + seconds * 1000)
  }

  tell(relay: PlayedRelay, line: string): void {
    this.told.push(`${(this.now - START_S).toFixed(1)} relay ${relay.index}: ${line}`)
  }

  /**
   * New maps at each call, so no two relays share a disk. The certificate of genesis is empty and
   * would not pass isCertified.
   */
  emptyDisk(): Disk {
    const { genesis } = this
    const { week, rest } = genesis.header
    return {
      blocks: new Map(), own: undefined,
      state: {
        written: { line: genesis, certificate: new Uint8Array(0), shown: { id: genesis.id, number: 0 } }, root: rest,
        tables: new Map([[week, this.tableOf(week)]]),
      },
    }
  }

  tableOf(week: number): readonly Row[] {
    return this.changes(this.#rows, week)
  }

  /** A holder opens its share of a claim whose place is final for it. */
  share(relay: PlayedRelay, claim: number): void {
    // A set, so a relay that opens the same claim again after a restart counts once.
    const shares = this.#shares.get(claim) ?? new Set()
    this.#shares.set(claim, shares.add(relay.index))
  }
  isOpen(claim: number): boolean {
    // More than half of all relays, whether up or not: three of four, four of seven.
    return (this.#shares.get(claim)?.size ?? 0) > this.relays.length / 2
  }

  /** No split keeps liars apart. Each of their truths is for one half of the others: the parts of a split, or halves that change. */
  reaches(a: PlayedRelay, b: PlayedRelay, twin: number): boolean {
    // A liar's twin speaks only to honest relays of its own half, while other liars hear both
    // twins.
    if (this.liars.has(a)) return this.liars.has(b) || this.#half(b) === twin
    return this.liars.has(b) || this.weather.parts[a.index] === this.weather.parts[b.index]
  }
  #half({ index }: PlayedRelay): number {
    // Without a split the halves depend on index and minute: relay 1 changes sides every minute,
    // relay 2 stays in half 0 and relay 3 in half 1.
    return this.weather.parts[index] ?? (index * 7 + Math.floor(this.clock.now / 60_000) * (index % 3)) % 2
  }
  /** Which start of a relay hears another one. */
  #listener(other: PlayedRelay, from: PlayedRelay, twin: number): Run | undefined {
    // Between liars twin speaks to twin. An honest speaker is heard by the twin that serves its
    // half, and an honest listener has only its first run. Undefined if that run is not there.
    return other.runs[this.liars.has(other) ? (this.liars.has(from) ? twin : this.#half(from)) : 0]
  }

  /** Liars vote for whatever comes, and seal it at once. */
  #lie(liar: PlayedRelay, word: Word): void {
    // Votes and seals end here, so liars that hear each other's words do not set off an endless
    // exchange.
    if (word.kind !== 'Propose' || this.chance.oneIn(2)) return
    const { id, header: { week, slot } } = word.block
    const row = this.tableOf(week).findIndex(({ key }) => key === liar.row.key)
    if (row < 0) return
    const pen = penOf(liar.row.voteKey)
    // Vote and seal draw their twin separately, so one half may hear the seal without the vote.
    this.say(liar, this.chance.whole(2), { kind: 'Vote', vote: { week, row, id, slot, signature: pen.sign('vote', id, slot) } })
    this.say(liar, this.chance.whole(2), { kind: 'Seal', seal: { week, row, id, signature: pen.sign('seal', id) } })
  }

  say(from: PlayedRelay, twin: number, word: Word, to?: string): void {
    // Told once for each word, before loss and reach are looked at: the listener hears also what
    // arrives nowhere, and what liars say.
    this.onSaid(from, word)
    for (const other of this.relays) {
      if (other === from || (to !== undefined && other.name !== to) || !this.reaches(from, other, twin)) continue
      // Each listener draws its own loss and delay, so words may overtake one another. The run is
      // looked up on arrival: a relay restarted meanwhile hears the word with its new run.
      this.#carry(() => {
        if (this.liars.has(other)) this.#lie(other, word)
        this.#listener(other, from, twin)?.agreement.hear(word, from.name)
      })
    }
  }

  ask(from: PlayedRelay, twin: number, to: string, number: number): Promise<Tail> {
    const other = this.relays.find(({ name }) => name === to)!
    return new Promise((resolve, reject) => {
      // Loss, a split and a dead relay look alike to the asker: nothing comes for 12 s. After an
      // answer this rejection has no effect.
      this.clock.after(12_000, () => reject(new Error('silent')))
      if (!this.reaches(from, other, twin)) return
      this.#carry(() => {
        const run = this.#listener(other, from, twin)
        if (!run?.agreement.isRunning) return
        const tail = run.agreement.tail(from.name, number)
        // The answer travels as a second word, with loss and delay of its own, and shows the tail
        // as it was when the question arrived.
        this.#carry(() => resolve(this.liars.has(from) ? this.#withoutOwn(tail, from) : tail))
      })
    })
  }

  /** What one truth of a liar voted for is news to the other one, which would take itself for forgetful. */
  #withoutOwn({ blocks, top, signs }: Tail, { row }: PlayedRelay): Tail {
    return {
      top, signs, yours: undefined, blocks: blocks.map((one) => {
        // A relay that has no row in that week gives -1, and no vote is left out.
        const own = this.tableOf(one.block.header.week).indexOf(row)
        return { ...one, votes: new Map([...one.votes].filter(([at]) => at !== own)) }
      }),
    }
  }

  fetchState(from: PlayedRelay, twin: number, to: string): Promise<State> {
    const other = this.relays.find(({ name }) => name === to)!
    return new Promise((resolve, reject) => {
      this.clock.after(12_000, () => reject(new Error('silent')))
      if (!this.reaches(from, other, twin)) return
      this.#carry(() => {
        const state = this.#listener(other, from, twin)?.claims.state
        const { line: { id, header }, certificate } = state?.written ?? { line: this.genesis, certificate: NONE }
        // Checking uses only the keys in the table, so any pen will do. A state still at genesis
        // has no certificate and is not sent: the asker runs into its 12 s.
        if (state && penOf(NONE).isCertified(this.tableOf(header.week), id, certificate)) this.#carry(() => resolve(state))
      })
    })
  }

  #carry(arrive: () => void): void {
    const { loss, delay: [least, most] } = this.weather
    // Loss is a share of 1: at 0.2 a draw of 0.15 is lost and one of 0.2 arrives.
    if (this.chance.next() >= loss) this.clock.after(this.chance.between(least, most), arrive)
  }
}

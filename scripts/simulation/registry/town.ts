/** Relays that keep a registry of names together, whole programs each, in a world whose time and links are played. */
import type { Keys } from '../../../relay/keys.ts'
import type { RegistryWord } from '../../../relay/links/messages.ts'
import type { Registry } from '../../../relay/names/registry.ts'
import { hex } from '../../../src/base/bytes.ts'
import { STEP_S, type Checkpoint } from '../../../src/registry/index.ts'
import { bundle, type Evaluate } from '../bundle.ts'
import { Chance, Clock, Life } from '../clock.ts'
import { relayDisk } from '../folder.ts'
import { sharedSodium } from '../sodium.ts'
import { database, Disk } from './disk.ts'
import type { Eyes } from './relay.ts'
import { registryExternal, registryStandIns } from './stand-ins.ts'

export const DAY_MS = 86_400_000
const START = Date.UTC(2026, 11, 1, 9)

type Program = typeof import('./relay.ts')
let code: Promise<Evaluate<Program>> | undefined

function compile(): Promise<Evaluate<Program>> {
  return (code ??= (async () => bundle<Program>('scripts/simulation/registry/relay.ts', {
    'libsodium-sumo': await sharedSodium(), 'node:fs/promises': relayDisk,
    'classic-level': database, ...registryExternal,
  }, [registryStandIns]))())
}

export class House {
  registry: Registry | undefined
  life: Life | undefined
  readonly key: string
  /** Where others find it. */
  host: string
  /** How far its clock is off, in ms. */
  #skew = 0
  constructor(readonly index: number, readonly secret: Uint8Array, readonly keys: Keys, readonly disk: Disk) {
    this.key = hex(keys.publicKey)
    this.host = `${this.key.slice(0, 8)}.test`
  }

  get skew(): number {
    return this.#skew
  }
  set skew(ms: number) {
    this.#skew = ms
    if (this.life) this.life.skew = ms
  }
}

/** How the lines between relays are. Changed by whoever makes trouble. */
export interface Weather {
  /** Of all words. */
  loss: number
  repeats: number
  /** In ms. */
  delay: readonly [least: number, most: number]
}
export const FAIR: Weather = { loss: 0, repeats: 0, delay: [10, 150] }

let towns = 0
const START_AGAIN_MS = 2000
const BEGUN_MS = 1500
const LONGEST_START_MS = 60_000

export class Town {
  readonly begun = START
  readonly clock = new Clock(START)
  readonly told: string[] = []
  readonly houses: House[] = []
  /** Whom the operators take for members. */
  file: readonly House[] = []
  /** Whether words go from one relay to another. */
  reaches: (from: House, to: House) => boolean = () => true
  /** Each word between two relays: whether it goes on. */
  carries: (from: House, to: House, word: RegistryWord) => boolean = () => true
  /** What a relay says in place of a word: one that lies may say something else, or a lot. */
  says: (from: House, to: House, word: RegistryWord) => readonly RegistryWord[] = (_from, _to, word) => [word]
  weather = FAIR
  readonly #name = `town-${++towns}`
  /** How often all stood still. */
  #stills = 0
  #genesis!: Uint8Array
  eyes!: Eyes
  frameIn!: Program['frameIn']
  /** Of a client that begins now, with what its build knew. */
  newEyes!: (known?: Checkpoint) => Promise<Eyes>

  private constructor(private readonly program: Evaluate<Program>, readonly chance: Chance) {}

  /** `operators`: of the first relays. Others are there, and no members yet. `begin`: so many run from the beginning. */
  static async found(seed: number, relays: number, operators = Array.from({ length: relays }, (_, i) => i), begin = relays): Promise<Town> {
    const town = new Town(await compile(), new Chance(seed))
    const secrets = Array.from({ length: relays }, () => town.chance.bytes(32))
    const outside = town.program(new Life(town.clock, town.chance.fork(), (line) => town.told.push(line)).globals)
    const { genesis, keys } = await outside.found(secrets, START / 1000, operators)
    town.#genesis = genesis
    town.houses.push(...secrets.map((secret, i) => new House(i, secret, keys[i]!, new Disk(`${town.#name}/${i}`, town.clock, town.chance.fork()))))
    town.frameIn = outside.frameIn
    town.file = town.houses.slice(0, operators.length)
    town.newEyes = (known) => outside.Eyes.open(genesis, () => Math.floor(town.clock.now / 1000), known)
    town.eyes = await town.newEyes()
    await Promise.all(town.houses.slice(0, begin).map((house) => town.open(house)))
    return town
  }

  /** Members that run. */
  get awake(): House[] {
    return this.file.filter(({ registry }) => registry)
  }

  async open(house: House): Promise<void> {
    this.start(house)
    const { life } = house
    const until = this.clock.now + LONGEST_START_MS
    while (!house.registry && life!.alive && this.clock.now < until) await this.clock.run(this.clock.now + 100, () => house.registry !== undefined)
    if (!house.registry && life!.alive) throw new Error(`relay ${house.index} does not start`)
  }

  /** Its program is running from here on, and answers in a moment. One that ends by itself is started again, as machines do. */
  start(house: House): void {
    const life = (house.life = new Life(this.clock, this.chance.fork(), (line) => this.tell(`${house.index}: ${line}`)))
    life.skew = house.skew
    const linked = () => this.houses.filter((other) => other !== house && other.registry && this.reaches(house, other))
    void this.program(life.globals).openRelay({
      folder: `${this.#name}/${house.index}`, secret: house.secret, genesis: this.#genesis, clock: life.now, chance: life.globals.Math.random, host: () => house.host,
      file: () => this.file.map(({ key, host }) => ({ key: Buffer.from(key, 'hex'), host })),
      reach: (key) => {
        const other = linked().find((one) => one.key === hex(key))
        return other && { pass: (word) => this.#pass(house, other, word) }
      },
      log: (line) => this.tell(`${house.index}: ${line}`),
    }).then((registry) => {
      if (life.alive) house.registry = registry
    }, (error: Error) => {
      this.tell(`${house.index}: ended: ${error.stack}`)
      life.later(START_AGAIN_MS, () => this.start(house))
    })
  }

  /** Between two instructions, as when the power goes. */
  kill(house: House): void {
    if (house.life) house.life.alive = false
    house.registry = undefined
    house.disk.cut()
  }

  end(): void {
    for (const house of this.houses) {
      this.kill(house)
      house.disk.end()
    }
  }

  pass(seconds: number, enough?: () => boolean): Promise<void> {
    return this.clock.run(this.clock.now + seconds * 1000, enough)
  }

  /** What a relay is asked may make it ask others, which takes time here. */
  async answered<T>(work: Promise<T>): Promise<T | undefined> {
    let isDone = false
    let answer: T | undefined
    work.then((given) => (answer = given), () => {}).finally(() => (isDone = true))
    await this.clock.run(this.clock.now + 10_000, () => isDone)
    return answer
  }

  /**
   * All machines stand still until a moment, and go on with what they were doing. A step has just begun then, by all clocks: later in
   * it each would find the others late. No line outlives that, with what was under way.
   */
  freeze(until: number): void {
    this.#stills++
    this.clock.now = Math.max(this.clock.now, until - (until % (STEP_S * 1000)) + BEGUN_MS)
  }

  /** All relays sleep until a moment. */
  async sleep(until: number): Promise<void> {
    const open = this.houses.filter(({ registry }) => registry)
    for (const house of open) this.kill(house)
    this.clock.now = Math.max(this.clock.now, until)
    await Promise.all(open.map((house) => this.open(house)))
  }

  tell(line: string): void {
    this.told.push(`${((this.clock.now - START) / 1000).toFixed(1)} ${line}`)
  }

  #pass(from: House, to: House, word: RegistryWord): boolean {
    if (!this.carries(from, to, word)) return true
    for (const said of this.says(from, to, word)) this.#carry(from, to, said)
    return true
  }

  #carry(from: House, to: House, word: RegistryWord): void {
    const stills = this.#stills
    const { chance, weather: { loss, repeats, delay } } = this
    if (loss && chance.next() < loss) return
    if (repeats && chance.next() < repeats) this.#carry(from, to, word)
    const key = Buffer.from(from.key, 'hex')
    this.clock.after(chance.between(...delay), () => {
      if (stills !== this.#stills) return
      try {
        if (from.registry) to.registry?.peers.heard(word, key)
      } catch (error) {
        // As the line does that it came by.
        this.tell(`${to.index}: ${(error as Error).stack}`)
      }
    })
  }
}

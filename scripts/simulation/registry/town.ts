/** Relays that keep a registry of names together, whole programs each, in a world whose time and links are played. */
import type { Keys } from '../../../relay/keys.ts'
import type { RegistryWord } from '../../../relay/links/messages.ts'
import type { Registry } from '../../../relay/names/registry.ts'
import { hex } from '../../../src/base/bytes.ts'
import type { Checkpoint } from '../../../src/registry/index.ts'
import { bundle, type Evaluate } from '../bundle.ts'
import { Chance, Clock, Life } from '../clock.ts'
import { relayDisk } from '../folder.ts'
import * as level from '../level.ts'
import { sharedSodium } from '../sodium.ts'
import type { Eyes } from './relay.ts'

export const DAY_MS = 86_400_000
const START = Date.UTC(2026, 11, 1, 9)
const DELAY_MS = [10, 150] as const

type Program = typeof import('./relay.ts')
let code: Promise<Evaluate<Program>> | undefined

function compile(): Promise<Evaluate<Program>> {
  return (code ??= (async () => bundle<Program>('scripts/simulation/registry/relay.ts', {
    'libsodium-sumo': await sharedSodium(), 'node:fs/promises': relayDisk,
    // One for all lives of a relay: what it wrote is there when it comes back.
    'classic-level': level,
  }))())
}

export class House {
  registry: Registry | undefined
  life: Life | undefined
  readonly key: string
  constructor(readonly index: number, readonly secret: Uint8Array, readonly keys: Keys) {
    this.key = hex(keys.publicKey)
  }
}

let towns = 0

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
  readonly #name = `town-${++towns}`
  #genesis!: Uint8Array
  eyes!: Eyes
  frameIn!: Program['frameIn']
  /** Of a client that begins now, with what its build knew. */
  newEyes!: (known?: Checkpoint) => Promise<Eyes>

  private constructor(private readonly program: Evaluate<Program>, readonly chance: Chance) {}

  /** `operators`: of the first relays. Others are there, and no members yet. */
  static async found(seed: number, relays: number, operators = Array.from({ length: relays }, (_, i) => i)): Promise<Town> {
    const town = new Town(await compile(), new Chance(seed))
    const secrets = Array.from({ length: relays }, () => town.chance.bytes(32))
    const outside = town.program(new Life(town.clock, town.chance.fork(), (line) => town.told.push(line)).globals)
    const { genesis, keys } = await outside.found(secrets, START / 1000, operators)
    town.#genesis = genesis
    town.houses.push(...secrets.map((secret, i) => new House(i, secret, keys[i]!)))
town.frameIn = outside.frameIn
    town.file = town.houses.slice(0, operators.length)
    town.newEyes = (known) => outside.Eyes.open(genesis, () => Math.floor(town.clock.now / 1000), known)
    town.eyes = await town.newEyes()
    await Promise.all(town.houses.map((house) => town.open(house)))
    return town
  }

  /** Members that run. */
  get awake(): House[] {
    return this.file.filter(({ registry }) => registry)
  }

  async open(house: House): Promise<void> {
    const life = (house.life = new Life(this.clock, this.chance.fork(), (line) => this.tell(`${house.index}: ${line}`)))
    const linked = () => this.houses.filter((other) => other !== house && other.registry && this.reaches(house, other))
    let registry: Registry | undefined
    let trouble: unknown
    void this.program(life.globals).openRelay({
      folder: `${this.#name}/${house.index}`, secret: house.secret, genesis: this.#genesis, clock: () => this.clock.now, chance: life.globals.Math.random,
      file: () => this.file.map(({ key }) => Buffer.from(key, 'hex')),
      reach: (key) => {
        const other = linked().find((one) => one.key === hex(key))
        return other && { pass: (word) => this.#pass(house, other, word) }
      },
      log: (line) => this.tell(`${house.index}: ${line}`),
    }).then((opened) => (registry = opened), (error) => (trouble = error))
    while (!registry && !trouble) await this.clock.run(this.clock.now + 100, () => registry !== undefined)
    if (!registry) throw trouble
    house.registry = registry
  }

  /** Between two instructions, as when the power goes. */
  kill(house: House): void {
    house.life!.alive = false
    house.registry = undefined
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
    const key = Buffer.from(from.key, 'hex')
    this.clock.after(this.chance.between(...DELAY_MS), () => {
      if (to.registry && from.registry) to.registry.peers.heard(word, key)
    })
    return true
  }
}

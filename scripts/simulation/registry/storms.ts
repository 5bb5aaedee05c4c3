/**
 * Chance on both sides: whole relays fail in every way that machines do, above all around the turns of weeks, while some of them lie
 * about whatever they say, and strangers hand in whatever they like. In the end all is well again, but for those who lie, and
 * everybody has to live to see that the registry goes on by itself.
 */
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import type { Client } from '../../../relay/client.ts'
import type { RegistryWord } from '../../../relay/links/messages.ts'
import { bareBlock } from '../../../relay/names/messages.ts'
import { restField } from '../../../relay/names/rest.ts'
import { recordKey } from '../../../relay/store.ts'
import { coreInit } from '../../../src/core/index.ts'
import { hex } from '../../../src/base/bytes.ts'
import { isPush, pushIdOf, weekOf } from '../../../src/registry/index.ts'
import { decode, type Response } from '../../../src/wire/index.ts'
import { headAnswer, header, OPEN, readEntry, STEM, STEM_ANSWER, type Header } from '../../../src/wire/names/index.ts'
import { Chance } from '../clock.ts'
import { refused, signsAnything } from '../sodium.ts'
import { Liars } from './liars.ts'
import { People } from './plays.ts'
import { DAY_MS, FAIR, Town, type House } from './town.ts'

const WEEK_MS = 7 * DAY_MS
/** Within it relays say once a week whom they want in the table. */
const TOLD_MS = 46 * 60_000
/** From the end of all trouble. */
const LINE_S = 300
const FRESH_S = 90
/** Those who come first wait for so long whether others know more. */
const LATE_S = 600
const PROPOSE = 3
const VOTE = 8
const SEAL = 9
/** Signatures that do not hold, checked by all relays in five seconds. Whoever hands on one is not read further: some ten are usual. */
const MOST_FALSE = 100
/** Of all relays, in MB: some 10 are usual. */
const MOST_MEMORY = 100
/** Of one, in bytes: less than 100,000 are usual. */
const MOST_DISK = 2e6
const UNEXPECTED = /(Type|Range|Reference|Syntax)Error/

export interface Storm {
  faults: string[]
  told: readonly string[]
}

class Play {
  readonly faults = new Set<string>()
  readonly chance: Chance
  readonly honest: readonly House[]
  readonly people: People
  /** What a stranger says, and says again: to make it takes long. */
  #things: readonly Uint8Array[] = []
  /** Certified lines by their height: nobody honest ever shows another one. */
  readonly #lines = new Map<number, string>()
  readonly #voted = new Map<House, number>()
  /** How many honest relays may forget all that they knew, beside the liars. */
  #spare: number
  readonly #away = new Set<House>()
  /** What happens when somebody says the next word of a kind. */
  #triggers: { kind: number; from: number; run(): void }[] = []
  /** What came out of streams: under way, and taken. */
  readonly #carried = new Map<string, string>()
  readonly #taken = new Set<string>()
  /** Whatever was to happen comes too late. */
  #isCalm = false
  /** When all was well. */
  readonly #calm: { from: number; to: number }[] = []
  /** When the first clock went wrong, or the first words came late. */
  #lateAt = Infinity
  /** Signatures that did not hold, in five seconds, at most. */
  #mostFalse = 0

  private constructor(readonly town: Town, readonly liars: Liars, members: number, readonly isYoung: boolean) {
    this.chance = town.chance.fork()
    this.honest = town.houses.filter((house) => !liars.houses.has(house))
    this.people = new People(town, (house) => !liars.houses.has(house))
    this.#spare = Math.ceil(members / 3) - 1 - liars.houses.size
    const { says } = town
    town.says = (from, to, word) => {
      if (word.kind === 'Names' && word.body[0] === VOTE) this.#voted.set(from, town.clock.now)
      const due = this.#triggers.findIndex((one) => word.kind === 'Names' && word.body[0] === one.kind && town.clock.now >= one.from)
      if (due >= 0) this.#triggers.splice(due, 1)[0]!.run()
      this.#follow(from, to, word)
      return says(from, to, word)
    }
  }

  static async begin(seed: number): Promise<Play> {
    const chance = new Chance(seed)
    const members = chance.pick([4, 4, 4, 4, 4, 4, 5, 5, 6, 7])
    const mostLiars = Math.ceil(members / 3) - 1
    const late = chance.oneIn(8) ? 1 + chance.whole(mostLiars) : 0
    const town = await Town.found(seed, members + 1, Array.from({ length: members }, (_, i) => i), members - late)
    // Where some come late, as many others leave for good as the rest can just not do without.
    const liars = new Set(shuffled(town.houses.slice(0, members - late), chance).slice(0, late ? mostLiars + 1 - late : chance.oneIn(5) ? 0 : 1 + chance.whole(mostLiars)))
    signsAnything.clear()
    beginMemory()
    for (const { keys } of liars) signsAnything.add(hex(keys.vote.publicKey))
    return new Play(town, new Liars(town, liars), members, late > 0)
  }

  async play(): Promise<void> {
    const { town, chance } = this
    if (this.isYoung) {
      await this.#pass(chance.between(40, 100))
      for (const house of this.liars.houses) this.#leave(house)
      for (const house of town.houses) if (!house.life && town.file.includes(house)) await town.open(house)
      await this.#level(LATE_S)
    }
    const rounds = chance.oneIn(6) ? 2 : 1
    for (let round = 0; round < rounds && !this.faults.size; round++) {
      await this.#change()
      const turn = Math.ceil(town.clock.now / WEEK_MS) * WEEK_MS
      const isTurn = !chance.oneIn(6)
      const early = chance.between(0, 20_000)
      if (isTurn) await (chance.oneIn(6) ? town.sleep(turn - early - 40_000) : town.freeze(turn - early))
      await this.#trouble(isTurn ? turn : town.clock.now + 10_000)
      await this.#heal()
    }
    if (!this.faults.size) await this.#judge()
  }

  /** Other members, other places: they are asked for in this week, and come with the next. */
  async #change(): Promise<void> {
    const { town, chance } = this
    const { houses } = town
    if (chance.oneIn(2)) chance.pick(houses).host = `${chance.word()}.test`
    const newcomer = houses.at(-1)!
    const isIn = town.file.includes(newcomer)
    // Whoever is taken out counts as away until the turn.
    if (chance.oneIn(2) && (!isIn || this.#spare > 0)) {
      if (!newcomer.life) await town.open(newcomer)
      if (isIn) this.#spare--
      town.file = houses.filter((house) => house !== newcomer || !isIn)
    }
    await this.#pass(5)
    town.freeze(town.clock.now + TOLD_MS)
    // Whoever heard late words in the last trouble heard few others since.
    const calm = this.#calm.at(-1)
    if (calm) calm.from = town.clock.now
    await this.#pass(20)
    // Whose wishes are not heard by the turn has no weight from then on, and is as good as away.
    const end = town.clock.now + LINE_S * 1000
    while (this.#unheard().length && town.clock.now < end) await this.#pass(5)
  }

  /** Honest relays whose votes count, and who did not yet say in this week whom they want in the table. */
  #unheard(): House[] {
    const { town, honest } = this
    const written = honest.find(({ registry }) => registry)?.registry!.store.get(recordKey('r'))
    const rolls = written ? decode(restField, written).rolls.filter(({ week }) => week === weekOf(town.clock.now / 1000)) : []
    const heard = new Set(rolls.map(({ signer }) => hex(signer)))
    return honest.filter((house) => town.eyes.signers.includes(house.key) && town.file.includes(house) && !heard.has(hex(house.keys.vote.publicKey)))
  }

  /** Honest relays whose votes count, and who gave none. */
  #silentSince(from: number): House[] {
    const { town, honest } = this
    return honest.filter((house) => town.eyes.signers.includes(house.key) && town.file.includes(house) && (this.#voted.get(house) ?? -1) < from)
  }

  async #trouble(around: number): Promise<void> {
    const { town, chance } = this
    const end = Math.max(around, town.clock.now) + chance.between(10_000, chance.oneIn(4) ? 150_000 : 50_000)
    const many = 1 + chance.whole(5)
    this.#endCalm()
    this.#isCalm = false
    for (let i = 0; i < many; i++) {
      const one = chance.pick(this.#mishaps)
      const mishap = (): void => void (this.#isCalm || one())
      // Most of it right after the turn, or in the very moment when the first words of a kind are under way.
      const how = chance.whole(5)
      if (how < 3) this.#triggers.push({ kind: chance.pick([PROPOSE, VOTE, SEAL, SEAL, SEAL]), from: around, run: () => void town.clock.after(chance.between(0, 200), mishap) })
      else town.clock.after((how < 4 ? around + chance.between(0, 25_000) : chance.between(town.clock.now, end)) - town.clock.now, mishap)
    }
    while (town.clock.now < end) {
      if (chance.oneIn(4)) this.#want()
      await this.#pass(chance.between(2, 10))
    }
  }

  #endCalm(): void {
    const last = this.#calm.at(-1)
    if (last) last.to = Math.min(last.to, this.town.clock.now)
  }

  readonly #mishaps: readonly (() => void)[] = [
    () => this.#cut([this.chance.pick(this.honest)]),
    () => this.#cut(this.honest.filter(() => this.chance.oneIn(2))),
    ...Array.from({ length: 4 }, () => () => this.#cut(this.town.houses.filter(({ registry }) => registry))),
    () => this.#for(this.chance.pick(this.honest), (house) => (house.disk.isRefusing = true), (house) => (house.disk.isRefusing = false)),
    () => {
      const most = this.chance.pick([40, 300, 3000])
      for (const { disk } of this.honest) disk.delay = [2, most]
    },
    () => {
      this.#lateAt = Math.min(this.#lateAt, this.town.clock.now)
      const ahead = this.chance.pick([2, 60, 3600, 10 * 86_400]) * this.chance.pick([-1000, 1000, 1000])
      this.#for(this.chance.pick(this.honest), (house) => (house.skew = ahead), (house) => (house.skew = 0))
    },
    () => {
      this.#lateAt = Math.min(this.#lateAt, this.town.clock.now)
      this.town.weather = { loss: this.chance.pick([0, 0.1, 0.4]), repeats: this.chance.pick([0, 0.2]), delay: [5, this.chance.pick([150, 2000, 15_000])] }
    },
    () => {
      const apart = new Set(this.honest.filter(() => this.chance.oneIn(3)))
      this.town.reaches = (from, to) => apart.has(from) === apart.has(to)
    },
    () => {
      const [deaf, kind] = [this.chance.pick(this.honest), this.chance.pick([1, 2, PROPOSE, 4, VOTE, SEAL, SEAL, SEAL, SEAL])]
      this.town.carries = (_from, to, word) => to !== deaf || word.kind !== 'Names' || word.body[0] !== kind
    },
    () => {
      if (this.#spare <= 0) return
      this.#spare--
      const house = this.chance.pick(this.honest)
      this.tell(house, 'is emptied')
      this.town.kill(house)
      house.disk.empty()
      this.#later(house)
    },
  ]

  #leave(house: House): void {
    this.tell(house, 'leaves for good')
    this.town.kill(house)
  }

  tell(house: House, what: string): void {
    this.town.tell(`${house.index}: -- ${what}`)
  }

  #cut(houses: readonly House[]): void {
    const s = this.chance.between(0.5, 20)
    for (const house of houses) {
      this.tell(house, 'loses its power')
      this.town.kill(house)
      this.#later(house, this.chance.oneIn(2) ? s : this.chance.between(0.5, 60))
    }
  }

  #later(house: House, seconds = this.chance.between(1, 30)): void {
    this.#away.add(house)
    this.town.clock.after(seconds * 1000, () => this.#back(house))
  }
  #back(house: House): void {
    if (!this.#away.delete(house)) return
    this.tell(house, 'is back')
    // Whatever took the power may have hurt the disk.
    if (this.chance.oneIn(4)) this.#for(house, ({ disk }) => (disk.flaws = this.chance.pick([0.1, 0.4])), ({ disk }) => (disk.flaws = 0))
    this.town.start(house)
  }

  #for(house: House, begin: (house: House) => void, end: (house: House) => void): void {
    this.tell(house, String(begin))
    begin(house)
    this.town.clock.after(this.chance.between(1000, 120_000), () => end(house))
  }

  #want(): void {
    const { town, people, chance } = this
    if (!town.awake.length || town.clock.now / 1000 - town.eyes.pin.time > 180) return
    void people.want(chance.bytes(32))
  }

  async #pass(seconds: number): Promise<void> {
    const { town } = this
    const end = town.clock.now + seconds * 1000
    while (town.clock.now < end) {
      const { many } = refused
      await town.pass(Math.min(5, (end - town.clock.now) / 1000))
      this.#mostFalse = Math.max(this.#mostFalse, refused.many - many)
      this.#look()
      if (this.chance.oneIn(5)) this.#meddle()
    }
  }

  /** Nobody here lays a push but in a stream: whoever hears that it came does not pass it on again. */
  #follow(from: House, to: House, word: RegistryWord): void {
    if (!this.#isCalm || !this.honest.includes(from) || !this.honest.includes(to)) return
    if (word.kind === 'Stem' && isPush(word.cell)) {
      const push = hex(pushIdOf(word.cell))
      if (this.#taken.has(push)) this.faults.add('whoever repeats a cell of a stream sees where its contents go')
      this.#carried.set(`${from.index} ${to.index} ${word.number}`, push)
    }
    const push = word.kind === 'Back' && this.#carried.get(`${to.index} ${from.index} ${word.number}`)
    if (push && !word.body[0] && !word.body[1]) this.#taken.add(push)
  }

  /** A stranger asks or hands in something that is not quite what it should be. */
  #meddle(): void {
    const { town: { awake, eyes }, chance, liars: { twister } } = this
    if (awake.length < 2) return
    const [house, other] = shuffled(awake, chance) as [House, House]
    const { answers, stems } = house.registry!
    if (!this.#things.length || chance.oneIn(12)) {
      const claim = eyes.claim(chance.bytes(32))
      signsAnything.add(hex(claim.owner.key))
      this.#things = [claim.thing, ...eyes.questions(house.registry!, this.people.wishes.length ? chance.pick(this.people.wishes) : claim)]
    }
    const thing = chance.pick(this.#things)
    const said = chance.oneIn(4) ? thing : twister.twist(thing, chance)
    const hold = { kind: chance.whole(6), a: chance.whole(100), b: chance.word() }
    void chance.pick<() => Promise<unknown>>([
      () => answers.answer(said),
      () => answers.take(said, hold),
      () => answers.open(1, chance.pick(Object.values(OPEN)), twister.twist(Uint8Array.of(1, 1, 3, 0, 0, 0, 0), chance)),
      async () => {
        const body = eyes.cell(other.registry!, said.subarray(0, 6900))
        const ask = () => stems.answer({ kind: 'Stem', version: 1, type: STEM.call, body }, { push() {} } as unknown as Client)
        if (areAlike(await ask(), await ask()) && this.honest.includes(other)) this.faults.add('two answers to one sealed question have much in common')
      },
      async () => {
        const last = awake.find((one) => one !== house && one !== other)
        const body = last && eyes.stream(other.registry!, last.registry!, said.subarray(0, 500))
        const send = async () => body && stems.answer({ kind: 'Stem', version: 1, type: STEM.stream, body }, { push() {} } as unknown as Client)
        await send()
        await send()
      },
    ])().catch((error: Error) => this.faults.add(`a stranger made relay ${house.index} raise ${error.stack}`))
  }

  /** What anybody is shown meanwhile has to stay true. */
  #look(): void {
    for (const house of this.honest) void this.#headOf(house).catch(() => {})
  }

  async #headOf(house: House): Promise<Header | undefined> {
    const answer = await house.registry?.answers.open(1, OPEN.directory, Uint8Array.of(1, 1, 0))
    if (answer?.kind !== 'Names' || answer.type !== OPEN.directoryAnswer) return undefined
    const { header: bytes } = decode(headAnswer, answer.body)
    const block = decode(header, bytes)
    const known = this.#lines.get(block.height)
    if (known && known !== hex(bytes)) this.faults.add(`two truths at height ${block.height}`)
    this.#lines.set(block.height, hex(bytes))
    return block
  }

  async #heal(): Promise<void> {
    const { town } = this
    this.#triggers = []
    this.#isCalm = true
    town.weather = FAIR
    town.reaches = town.carries = () => true
    for (const house of this.liars.houses) this.#back(house)
    for (const house of this.honest) {
      house.disk.isRefusing = false
      house.disk.delay = [2, 30]
      house.skew = this.chance.between(-1000, 1000)
      this.#back(house)
      house.disk.flaws = 0
    }
    town.tell('-- all is well again')
    this.#calm.push({ from: town.clock.now, to: Infinity })
    await this.#level(LINE_S)
  }

  /** All get to know new lines. */
  async #level(seconds: number): Promise<void> {
    const { town } = this
    const from = town.clock.now
    const behind = new Set(this.honest.filter((house) => town.file.includes(house)))
    while (behind.size && town.clock.now < from + seconds * 1000) {
      await this.#pass(5)
      for (const house of behind) {
        const block = await town.answered(this.#headOf(house))
        if (block && block.slot * 1000 > Math.max(from, town.clock.now - FRESH_S * 1000)) behind.delete(house)
      }
    }
    for (const { index } of behind) this.faults.add(`relay ${index} knows no new line after ${seconds} s`)
    town.tell(`-- level after ${Math.round((town.clock.now - from) / 1000)} s`)
    if (this.chance.oneIn(6)) await this.#pass(this.chance.between(0, 200))
  }

  async #judge(): Promise<void> {
    const { town, people } = this
    await people.catchUp()
    await people.want(this.chance.bytes(32))
    const from = town.clock.now
    while (people.wishes.some(({ at }) => !at) && town.clock.now < from + 600_000) {
      await this.#pass(3)
      await people.look()
    }
    for (const fault of await people.judge(this.honest.filter((house) => town.file.includes(house)))) this.faults.add(fault)
    // Whose clock is a little behind is often too late to be needed.
    while (this.#silentSince(from).length && town.clock.now < from + 900_000) await this.#pass(5)
    for (const { index } of this.#silentSince(from)) this.faults.add(`relay ${index} does not vote`)
    const memory = memoryAbove(MOST_MEMORY)
    if (memory) this.faults.add(`the relays hold ${memory} MB in memory`)
    for (const { index, disk } of this.honest) if (disk.bytes > MOST_DISK) this.faults.add(`relay ${index} keeps ${disk.bytes} bytes`)
    this.#endCalm()
    await this.#reopen(this.chance.pick(this.honest.filter((house) => town.file.includes(house))))
  }

  /** What a relay took it has to take from its own disk, too, without a word from others. */
  async #reopen(house: House): Promise<void> {
    const { town } = this
    const before = await town.answered(this.#headOf(house))
    for await (const some of house.registry!.store.entries(recordKey('B'))) {
      for (const [, value] of some) decode(bareBlock, value).entries.forEach(readEntry)
    }
    town.kill(house)
    town.reaches = () => false
    await town.open(house)
    const after = await town.answered(this.#headOf(house))
    if (!after || after.height < before!.height) this.faults.add(`relay ${house.index} does not go on from its own disk`)
  }

  /** Of what was told: errors that nobody expects, and honest relays that others take for liars. */
  close(): Storm {
    const { town, honest } = this
    town.tell(`-- up to ${this.#mostFalse} signatures within five seconds did not hold`)
    for (const line of town.told) {
      const [, at, index] = /^(\S+) (\d+):/.exec(line) ?? []
      if (!index || !honest.includes(town.houses[Number(index)]!)) continue
      const time = Number(at) * 1000 + town.begun
      const isOnTime = time < this.#lateAt || this.#calm.some(({ from, to }) => time > from + 120_000 && time < to)
      if (isOnTime && line.includes('the clock of this machine')) this.faults.add(`relay ${index} takes its clock for wrong`)
      if (UNEXPECTED.test(line)) this.faults.add(`relay ${index}: ${line.split('\n').slice(0, 3).join(' ')}`)
      if (line.includes('voted twice') && honest.some(({ key }) => line.includes(`relay ${key}`))) this.faults.add(line)
      if (line.includes('two blocks are final')) this.faults.add(line)
    }
    if (this.#mostFalse > MOST_FALSE) this.faults.add(`a liar made others check ${this.#mostFalse} false signatures within five seconds`)
    town.end()
    return { faults: [...this.faults], told: town.told }
  }
}

export async function playStorm(seed: number): Promise<Storm> {
  await coreInit()
  const play = await Play.begin(seed)
  // What a relay raises outside of any question ends it, mail too.
  await play.play().catch((error: Error) => play.faults.add(`${error.stack}`))
  return play.close()
}

setFlagsFromString('--expose-gc')
const collect = runInNewContext('gc') as () => void
const memoryNow = (): number => {
  const { heapUsed, arrayBuffers } = process.memoryUsage()
  return Math.round((heapUsed + arrayBuffers) / 2 ** 20)
}
/** Before a story, in MB. To collect all that nobody holds takes long. */
let usual = 0
function beginMemory(): void {
  if (usual && memoryNow() < usual + MOST_MEMORY / 2) return
  collect()
  usual = memoryNow()
}
/** What the relays hold, in MB, if it is more than `most`. */
function memoryAbove(most: number): number | undefined {
  if (memoryNow() <= usual + most) return undefined
  collect()
  const held = memoryNow() - usual
  return held > most ? held : undefined
}

/** Whoever carries sealed answers must not find one in another. */
function areAlike(one: Response, other: Response): boolean {
  if (one.kind !== 'Stem' || other.kind !== 'Stem' || one.type !== STEM_ANSWER.reply || other.type !== STEM_ANSWER.reply) return false
  return one.body.filter((byte, at) => byte === other.body[at]).length > one.body.length / 16
}

const shuffled = <T>(list: readonly T[], chance: Chance): T[] => list.map((one) => [chance.next(), one] as const).sort(([a], [b]) => a - b).map(([, one]) => one)

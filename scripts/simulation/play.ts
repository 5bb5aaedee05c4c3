/**
 * One seed, one story: people write to each other while their devices and relays fail in every way that chance finds. In
 * the end everything works again, and then every text stands once and in order on the other side, or as failed on its own.
 */
import type { Plugin } from 'vite'
import type { SimClient } from './client.ts'
import { Chance } from './clock.ts'
import type { Copy } from './disk.ts'
import { Person, World } from './world.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND

export interface Story {
  seed: number
  /** What went wrong in the end; empty for a good story. */
  faults: string[]
  /** What happened, for reading a bad one. */
  told: string[]
}

export interface Rules {
  v2?: boolean
  steps?: number
  /** Longest wait for the end after everything works again. */
  patience?: number
  plugins?: Plugin[]
}

interface Said {
  text: string
  at: number
}

export async function play(seed: number, rules: Rules = {}): Promise<Story> {
  const chance = new Chance(seed ^ 0x5eed)
  const told: string[] = []
  const faults: string[] = []
  const world = await World.make(seed, 1 + chance.whole(3), rules.v2 ?? true, rules.plugins)
  const began = world.clock.now
  const tell = (what: string): void => void told.push(`${((world.clock.now - began) / SECOND).toFixed(1).padStart(8)} ${what}`)
  const people = [new Person(world, 'a'), new Person(world, 'b')]
  ;(globalThis as { T?: unknown }).T = (key: string, ...words: unknown[]): void => // TRACE
    tell(`    ${people.find((person) => keys.get(person) === key)?.name ?? '?'} ${words.join(' ')}`) // TRACE
  const said: Said[] = []
  const keys = new Map<Person, string>()
  /** When a person first saw each text, also of those that an old copy took away again. */
  const seen = new Map<Person, Map<string, number>>(people.map((person) => [person, new Map()]))
  /** Moments at which some relay was out of somebody's reach. */
  const troubles: number[] = []
  const look = (): void => {
    if (!world.whole(people)) troubles.push(world.clock.now)
    for (const person of people) {
      const known = seen.get(person)!
      for (const { who, text } of linesOf(person)) if (who === 'them' && !known.has(text)) known.set(text, world.clock.now)
    }
  }
  const other = (person: Person): Person => people.find((someone) => someone !== person)!
  const linesOf = (person: Person) => person.client?.lines(keys.get(other(person))!) ?? []

  const open = async (person: Person): Promise<void> => {
    await person.open()
    tell(`${person.name} opens`)
  }
  const say = (person: Person): void => {
    const { client } = person
    const to = keys.get(other(person))!
    if (!client?.state.contacts[to]) return
    const text = `${person.name}${said.length + 1}`
    said.push({ text, at: world.clock.now })
    client.say(to, text)
    tell(`${person.name} says ${text}`)
  }

  try {
    for (const person of people) {
      const client = (await open(person), person.client!)
      keys.set(person, client.key)
    }
    await world.pass(SECOND) // Until here an account can still be lost with its device, and another one be made.
    const cards = people.map((person) => person.client!.card())
    const shake = chance.oneIn(2)
    people[0]!.client!.add(cards[1]!, 'b', shake)
    if (chance.oneIn(2)) people[1]!.client!.add(cards[0]!, 'a', shake)
    if (chance.oneIn(4)) people.forEach(say) // Both write their very first text at once.

    const steps = rules.steps ?? 12 + chance.whole(30)
    const acts = new Acts({ world, people, chance, tell, open, say })
    for (let step = 0; step < steps; step++) {
      await acts.one()
      await world.pass(chance.oneIn(3) ? chance.between(0, 300) : chance.between(0, 25 * SECOND))
      look()
    }

    await acts.mend()
    tell('everything works again')
    const end = world.clock.now + (rules.patience ?? 40 * MINUTE)
    while (world.clock.now < end && verdict().length) {
      await world.pass(10 * SECOND)
      look()
    }
    // A copy may still be on its way.
    await world.pass(20 * SECOND)
    faults.push(...verdict())
    if (faults.length) for (const person of people) describe(person)
  } catch (error) {
    faults.push(error instanceof Error ? (error.stack ?? error.message) : String(error))
  } finally {
    for (const person of people) person.kill()
    await world.end()
  }
  return { seed, faults, told }

  function verdict(): string[] {
    const wrong: string[] = []
    for (const person of people) {
      const peer = other(person)
      const mine = linesOf(person).filter((line) => line.who === 'me')
      const theirs = linesOf(peer).filter((line) => line.who === 'them').map((line) => line.text)
      for (const { text, failed, pending } of mine) {
        const times = theirs.filter((shown) => shown === text).length
        if (times > 1) wrong.push(`${text} stands ${times} times with ${peer.name}`)
        else if (!times && !seen.get(peer)!.has(text) && !failed) wrong.push(`${text} never came to ${peer.name}${pending ? ', still pending' : ''}`)
        else if (times && pending) wrong.push(`${text} came to ${peer.name} and is still pending`)
      }
      const order = theirs.map((text) => said.findIndex((one) => one.text === text))
      if (order.includes(-1)) wrong.push(`${peer.name} shows what nobody said`)
      const late = order.findIndex((at, i) => i > 0 && at < order[i - 1]! && !excused(at, order[i - 1]!, peer))
      if (late >= 0) wrong.push(`with ${peer.name} ${theirs[late]} stands after ${theirs[late - 1]}`)
    }
    return wrong
  }

  /**
   * A text whose only copy lies on a relay out of reach comes late, and stands where it came. With one relay, or while all
   * are within reach, nothing overtakes anything.
   */
  function excused(late: number, before: number, reader: Person): boolean {
    const shown = seen.get(reader)!.get(said[before]!.text) ?? world.clock.now
    return world.relays.length > 1 && troubles.some((at) => at >= said[late]!.at && at <= shown)
  }

  function describe(person: Person): void {
    const lines = linesOf(person).map((line) =>
      `${line.who}:${line.text}${line.pending ? '…' : ''}${line.failed ? '!' : ''}${line.st || ''}`)
    told.push(`-- ${person.name} ${keys.get(person)?.slice(0, 8)}: ${lines.join(' ')}`)
    if (person.client) told.push(`   ${JSON.stringify(person.client.figures())}`)
    told.push(...(person.life?.log ?? []).map((line) => `   ${line}`))
  }
}

interface Stage {
  world: World
  people: readonly Person[]
  chance: Chance
  tell(what: string): void
  open(person: Person): Promise<void>
  say(person: Person): void
}

/** Everything that may happen to people, devices, lines and relays. */
class Acts {
  readonly #stage: Stage
  readonly #copies = new Map<Person, Copy>()
  readonly #downRelays = new Set<number>()
  constructor(stage: Stage) {
    this.#stage = stage
  }

  async one(): Promise<void> {
    const { chance, people, world, tell, open, say } = this.#stage
    const person = chance.pick(people)
    const dice = chance.whole(100)
    if (!person.client) return dice < 60 ? open(person) : undefined
    if (dice < 55) {
      for (let burst = chance.oneIn(4) ? chance.whole(6) : 0; burst >= 0; burst--) say(person)
    } else if (dice < 65) {
      const power = !chance.oneIn(3)
      person.kill(power)
      tell(`${person.name} is killed${power ? '' : ', power and all'}`)
      if (chance.oneIn(2)) await open(person)
    } else if (dice < 77) {
      const at = chance.whole(person.lines.length)
      const state = chance.pick(['up', 'up', 'down', 'silent'] as const)
      if (state === 'up' && person.lines[at]!.state === 'up') person.lines[at]!.cut()
      else person.lines[at]!.set(state)
      tell(`line ${person.name}-${at} ${state}`)
    } else if (dice < 84) {
      await this.#relay(chance.whole(world.relays.length))
    } else if (dice < 88) {
      person.disk.full = !person.disk.full
      tell(`disk of ${person.name} ${person.disk.full ? 'full' : 'has room'}`)
    } else if (dice < 91) {
      this.#setClock(person, chance.pick([-1, 1]) * chance.pick([30 * SECOND, 20 * MINUTE, 26 * 60 * MINUTE]))
    } else if (dice < 94) {
      const status = person.client.state.selfStatus === 'invisible' ? 'online' : 'invisible'
      person.client.status(status)
      tell(`${person.name} is ${status}`)
    } else if (dice < 97) {
      person.disk.flush()
    } else {
      await this.#copy(person)
    }
  }

  async #relay(at: number): Promise<void> {
    const { world, tell } = this.#stage
    const house = world.relays[at]!
    if (house.relay) {
      await house.close()
      this.#downRelays.add(at)
    } else {
      await house.open()
      this.#downRelays.delete(at)
    }
    tell(`relay ${at} ${house.relay ? 'up' : 'down'}`)
  }

  #setClock(person: Person, ms: number): void {
    person.skew += ms
    if (person.life) person.life.skew = person.skew
    this.#stage.tell(`clock of ${person.name} jumps ${ms / SECOND} s`)
  }

  /** A backup of the whole device is made, and one day put back. */
  async #copy(person: Person): Promise<void> {
    const { tell, open } = this.#stage
    const copy = this.#copies.get(person)
    if (!copy) {
      this.#copies.set(person, person.disk.copy())
      return tell(`${person.name} is copied`)
    }
    this.#copies.delete(person)
    person.kill()
    person.disk.putBack(copy, true)
    tell(`${person.name} is put back to the copy`)
    await open(person)
  }

  async mend(): Promise<void> {
    const { world, people, open } = this.#stage
    for (const at of this.#downRelays) await world.relays[at]!.open()
    for (const person of people) {
      person.disk.full = false
      for (const line of person.lines) line.set('up')
      if (!person.client) await open(person)
      if (person.client!.state.selfStatus === 'invisible') person.client!.status('online')
    }
  }
}
export type { SimClient }

/**
 * One seed, one story of a group, and of nothing but the group: its members hear each other as they are, each in the order in which they
 * spoke, and old copies are put back often. So a moment plays what takes whole clients minutes.
 */
import { fileURLToPath } from 'node:url'
import type { Plugin } from 'vite'
import { bundle, type Evaluate } from '../bundle.ts'
import { Chance, Clock, Life } from '../clock.ts'
import { GroupJudge } from '../group-judge.ts'
import { GroupMembers } from '../group-members.ts'
import type { Story } from '../play.ts'
import { sharedSodium } from '../sodium.ts'
import type { Kept, Room } from './room.ts'

const START = Date.UTC(2030, 0, 7, 9)
const SECOND = 1000
const HOUR = 3600 * SECOND

const here = (name: string): string => fileURLToPath(new URL(name, import.meta.url))
/** The texts of all screens would take most of a device's start. */
const standIns: Plugin = {
  name: 'stand-ins',
  enforce: 'pre',
  resolveId(id, from) {
    if (id === './texts/index.ts') return { id: 'texts', external: true }
    if (id === '../messaging/index.ts' && from?.includes('/src/groups/')) return here('./mail.ts')
    return id === '../vault/index.ts' ? here('./vault.ts') : undefined
  },
}
let code: Promise<Evaluate<typeof import('./room.ts')>> | undefined
const compile = async (): Promise<Evaluate<typeof import('./room.ts')>> =>
  bundle('scripts/simulation/quick/room.ts', { 'libsodium-sumo': await sharedSodium(), texts: await import('../../../src/base/texts/index.ts') }, [standIns])

/** Somebody of whom only the groups are played. */
class Device {
  key = ''
  client: Room | undefined
  copy: Kept | undefined
  isOffline = false
  /** What others said that was not heard yet, by who said it. Nothing: a new session begins. */
  readonly inbox = new Map<Device, (Uint8Array | undefined)[]>()
  #life: Life | undefined
  constructor(readonly name: string, readonly story: Quick) {}

  async start(kept?: Kept): Promise<void> {
    const { clock, chance, tell, people } = this.story
    this.#life?.end()
    this.#life = new Life(clock, chance.fork(), (line) => tell(`    ${this.name}: ${line}`))
    const { start } = (await (code ??= compile()))(this.#life.globals)
    this.client = await start((to, frame) => this.lay(people.find(({ key }) => key === to)!, frame), kept)
    this.key = this.client.key
  }
  lay(to: Device, frame?: Uint8Array): void {
    this.story.laid++
    to.inbox.set(this, [...to.inbox.get(this) ?? [], frame])
  }
  /** Everybody else begins a new session with a device that went back, and it asks all whom it knows how their group went on. */
  async putBack(): Promise<void> {
    this.story.tell(`${this.name} is put back to the copy`)
    await this.start(structuredClone(this.copy))
    this.story.judge.putBack(this)
    for (const other of this.story.people) if (other !== this) this.lay(other)
    this.client!.putBack()
  }
}

class Quick {
  readonly clock = new Clock(START)
  readonly told: string[] = []
  readonly tell = (what: string): void => void this.told.push(`${((this.clock.now - START) / SECOND).toFixed(1).padStart(8)} ${what}`)
  readonly people: readonly Device[]
  readonly judge: GroupJudge<Device>
  readonly members: GroupMembers<Device>
  /** A group that never comes to rest would play for ever. */
  laid = 0
  constructor(readonly chance: Chance) {
    this.people = [...'abcdef'].slice(0, 3 + chance.whole(4)).map((name) => new Device(name, this))
    this.judge = new GroupJudge(this.people)
    this.members = new GroupMembers(this.people, this.judge, chance, this.tell)
  }

  async pass(ms: number): Promise<void> {
    for (const { client } of this.people) void client!.flush()
    await this.clock.run(this.clock.now + ms)
    this.judge.look()
  }

  async hear(most: number): Promise<void> {
    for (; most > 0; most--) {
      const waiting = this.people.flatMap((to) => (to.isOffline ? [] : [...to.inbox].flatMap(([from, { length }]) => (length ? [[to, from] as const] : []))))
      if (!waiting.length) return
      const [to, from] = this.chance.pick(waiting)
      const frame = to.inbox.get(from)!.shift()
      if (frame) to.client!.hear(from.key, frame)
      else to.client!.anew(from.key)
      await this.pass(100)
    }
  }

  async begin(): Promise<void> {
    const { people, judge, chance } = this
    const [founder, ...others] = people as [Device, ...Device[]]
    for (const one of people) await one.start()
    for (const one of people) for (const { key, name, client } of people) if (key !== one.key) one.client!.know(key, name, client!.state.mySign!)
    const made = founder.client!.groups.create('Chess', others.filter(() => !chance.oneIn(3)).map(({ key }) => key))
    if ('err' in made) throw new Error(made.err)
    judge.id = made.id
  }

  async step(): Promise<void> {
    const { people, chance, members } = this
    const founder = people[0]!
    const dice = chance.whole(20)
    const by = chance.oneIn(2) ? founder : chance.pick(people)
    if (dice < 5) {
      members.say(by)
    } else if (dice < 12) {
      members.govern(by)
    } else if (dice < 14) {
      for (const one of people) if (!chance.oneIn(3)) one.copy = one.client!.record()
      this.tell('most are copied')
    } else if (dice < 16) {
      for (const one of people) {
        if (!one.copy || chance.oneIn(one === founder ? 4 : 2)) continue
        await one.putBack()
        // The most harm is done by who signs for all, and goes on at once.
        if (one === founder && chance.oneIn(2)) members.govern(one)
      }
    } else if (dice < 17) {
      by.isOffline = !by.isOffline
      this.tell(`${by.name} is ${by.isOffline ? 'offline' : 'online'}`)
    } else if (dice < 18) {
      await by.start(by.client!.record())
      this.tell(`${by.name} starts again`)
    }
    await this.pass(chance.oneIn(10) ? HOUR : chance.between(0, 20 * SECOND))
    await this.hear(chance.oneIn(3) ? 60 : chance.whole(8))
  }

  async end(): Promise<string[]> {
    const { people, members } = this
    this.tell('all are online')
    for (const one of people) one.isOffline = false
    for (let round = 0; round < 5; round++) {
      const { laid } = this
      await this.hear(1500)
      for (const one of people) {
        members.accept(one)
        members.retry(one)
      }
      await this.hear(1500)
      if (this.laid - laid > 1400) return ['they never stop']
      await this.pass(HOUR)
      for (const one of people) members.say(one)
      await this.hear(1500)
    }
    return this.judge.faults()
  }
}

export async function playQuick(seed: number): Promise<Story> {
  const story = new Quick(new Chance(seed ^ 0x9c))
  const { told, people, judge } = story
  const faults: string[] = []
  try {
    await story.begin()
    for (let step = 5 + story.chance.whole(30); step > 0; step--) await story.step()
    faults.push(...await story.end())
  } catch (error) {
    faults.push(error instanceof Error ? (error.stack ?? error.message) : String(error))
  }
  if (faults.length) for (const one of people) story.tell(judge.show(one))
  return { seed, faults, told }
}

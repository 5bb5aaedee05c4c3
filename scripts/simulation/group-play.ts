/**
 * One seed, one story of a group: up to eight members write, come and go while their devices and relays fail. In the end all who
 * stayed hold the same chain, know the same members, and have read the same since they joined.
 */
import type { Plugin } from 'vite'
import { Chance } from './clock.ts'
import { GroupActs } from './group-acts.ts'
import { GroupJudge } from './group-judge.ts'
import { wayTo } from './meetings.ts'
import type { Story } from './play.ts'
import { Person, World } from './world.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const NAMES = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h']

export async function playGroup(seed: number, plugins?: Plugin[]): Promise<Story> {
  const chance = new Chance(seed ^ 0x9e0)
  const world = await World.make(seed, 1 + chance.whole(3), true, plugins)
  const people = NAMES.slice(0, 3 + chance.whole(6)).map((name) => new Person(world, name))
  const judge = new GroupJudge(people)
  const acts = new GroupActs(world, people, judge, chance)
  const judges = [judge]
  const groups = [acts]
  const faults: string[] = []
  /** Whoever comes second founds it, with all whom they know. */
  const foundAnother = (): GroupActs | undefined => {
    const [first, founder, ...rest] = people as [Person, Person, ...Person[]]
    const known = [first, ...rest].filter(({ key }) => founder.client!.state.contacts[key])
    const made = founder.client!.groups.create('Go', known.map(({ key }) => key))
    if ('err' in made) throw new Error(made.err)
    founder.disk.flush()
    judge.beside = new GroupJudge([founder, first, ...rest])
    judge.beside.id = made.id
    judges.push(judge.beside)
    groups.push(new GroupActs(world, people, judge.beside, chance))
    world.tell(`${founder.name} founds another with ${known.map(({ name }) => name).join()}`)
    return groups[1]
  }
  try {
    for (const person of people) await person.open()
    const ways = people.map((person) => [person, wayTo(person, chance)] as const)
    await world.pass(SECOND)
    // The creator knows everybody, the others some.
    for (const person of people) {
      for (const [other, way] of ways) if (other !== person && (person === people[0] || chance.oneIn(3))) person.client!.people.add(way, other.name)
    }
    // What is put back one day may be older than the group.
    if (!chance.oneIn(4)) await acts.copy(people[0]!)
    const first = people.slice(1).filter(() => !chance.oneIn(3))
    const made = people[0]!.client!.groups.create('Chess', first.map(({ key }) => key))
    if ('err' in made) throw new Error(made.err)
    judge.id = made.id
    await world.pass(SECOND)
    people[0]!.disk.flush() // A group that was lost with its device at once is nobody's.
    world.tell(`a founds the group with ${first.map(({ name }) => name).join()}`)

    const others = chance.oneIn(2) ? foundAnother() : undefined
    if (chance.oneIn(2)) people[0]!.client!.groups.policy(judge.id, 1)

    for (let step = 20 + chance.whole(60); step > 0; step--) {
      for (const one of judges) one.look()
      if (others && chance.oneIn(4)) await acts.beside(others)
      else await acts.one()
      await world.pass(chance.oneIn(3) ? chance.between(0, 300) : chance.between(0, 20 * SECOND))
    }

    await acts.mend()
    let waitsFor: string | undefined
    const settle = async (patience: number): Promise<void> => {
      const end = world.clock.now + patience
      for (let good = 0; world.clock.now < end && good < 2;) {
        for (const one of groups) {
          for (const person of people) {
            one.accept(person)
            one.members.retry(person)
          }
        }
        for (const one of judges) one.look()
        await world.pass(10 * SECOND)
        for (const one of judges) one.look()
        const wrong = judges.flatMap((one) => one.faults())
        good = wrong.length ? 0 : good + 1
        if (wrong[0] !== waitsFor && (waitsFor = wrong[0])) world.tell(`not yet: ${waitsFor}`)
      }
    }
    // Whom a device that was put back does not know any more notices by its silence, a day after they wrote to it.
    await settle((judge.putBackSome ? 10 : 60) * MINUTE)
    // A founder whose copy is older than the group hears of it from a friend who writes there, and that one may join only now.
    for (let rounds = judge.putBackSome ? 2 : 1; rounds > 0; rounds--) {
      for (const one of groups) for (const person of people) one.say(person)
      await settle((judge.putBackSome ? 150 : 60) * MINUTE)
      if (!judges.some((one) => one.faults().length)) break
    }
    faults.push(...judges.flatMap((one) => one.faults()))
    if (!faults.length && chance.oneIn(4)) {
      people[0]!.client!.groups.disband(judge.id)
      judge.disbanded = true
      await settle(60 * MINUTE)
      faults.push(...judges.flatMap((one) => one.faults()))
    }
  } catch (error) {
    faults.push(error instanceof Error ? (error.stack ?? error.message) : String(error))
  }
  if (faults.length) {
    for (const person of people) for (const one of judges) world.tell(one.show(person))
  }
  for (const person of people) person.kill()
  await world.end()
  return { seed, faults, told: world.told }
}

/**
 * One seed, one story: people write to each other while their devices and relays fail in every way that chance finds. In
 * the end everything works again, and then every text stands once and in order on the other side, or as failed on its own.
 */
import type { Plugin } from 'vite'
import { Acts } from './acts.ts'
import { Chance } from './clock.ts'
import { Judge } from './judge.ts'
import { wayTo } from './meetings.ts'
import { Person, World } from './world.ts'

const SECOND = 1000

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

export async function play(seed: number, rules: Rules = {}): Promise<Story> {
  const chance = new Chance(seed ^ 0x5eed)
  const world = await World.make(seed, 1 + chance.whole(3), rules.v2 ?? true, rules.plugins)
  const people = [new Person(world, 'a'), new Person(world, 'b')] as const
  const judge = new Judge(world, people)
  const faults: string[] = []
  try {
    const [a, b] = [await people[0].open(), await people[1].open()]
    const ways = people.map((person) => wayTo(person, chance))
    await world.pass(SECOND) // Until here an account can still be lost with its device, and another one be made.
    const acts = new Acts(world, people, judge, chance)
    a.people.add(ways[1]!, 'b')
    if (chance.oneIn(2)) b.people.add(ways[0]!, 'a')
    if (chance.oneIn(4)) for (const person of people) acts.say(person) // Both write their very first text at once.

    for (let step = rules.steps ?? 12 + chance.whole(30); step > 0; step--) {
      await acts.one()
      await world.pass(chance.oneIn(3) ? chance.between(0, 300) : chance.between(0, 25 * SECOND))
      judge.look()
    }

    await acts.mend()
    const reads = (): string[] => people.flatMap(({ name, client }) => (client?.readOnly() ? [`${name} looks at a tab that only reads`] : []))
    const settle = async (): Promise<void> => {
      const end = world.clock.now + (rules.patience ?? 40 * 60 * SECOND)
      // Good twice with some time between: a copy may still be on its way.
      for (let good = 0; world.clock.now < end && good < 2;) {
        acts.agree()
        await world.pass(10 * SECOND)
        judge.look()
        good = judge.faults().length || reads().length ? 0 : good + 1
      }
    }
    await settle()
    if (judge.putBackSome) {
      // What each side says next shows that counters were spent twice, or uses them up. Nothing goes to a stranger unasked, so
      // somebody whose friends were lost with the device has to answer before the session can heal.
      let bothSpoke = false
      for (let round = 0; round < 50 && (!bothSpoke || judge.spendsAgain); round++) {
        bothSpoke = people.map((person) => acts.say(person)).every(Boolean)
        await settle()
      }
      judge.holdFromNow()
      for (const person of people) acts.say(person)
      await settle()
    }
    faults.push(...judge.faults(), ...reads())
  } catch (error) {
    faults.push(error instanceof Error ? (error.stack ?? error.message) : String(error))
  }
  if (faults.length) {
    for (const person of people) {
      const lines = judge.linesOf(person).map((line) =>
        `${line.who}:${line.text}${line.pending ? '…' : ''}${line.failed ? '!' : ''}${line.st || ''}`)
      world.tell(`-- ${person.name}: ${lines.join(' ')}\n   ${JSON.stringify(person.client?.figures())}`)
    }
  }
  for (const person of people) person.kill()
  await world.end()
  return { seed, faults, told: world.told }
}

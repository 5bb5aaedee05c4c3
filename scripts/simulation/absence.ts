/**
 * Somebody writes every day to a friend who is away, and their own device is off when the friend returns. All waits are as long as
 * they are for people: what needs many texts and many days never happens in the short stories.
 */
import { Person, World } from './world.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** What is wrong in the end; empty when everything is there, in order. */
export async function playAbsence({ days, texts }: { days: number; texts: number }): Promise<string[]> {
  const world = await World.make(1, 3)
  world.scale = 1
  const [anna, bert] = [new Person(world, 'anna'), new Person(world, 'bert')]
  try {
    const [a, b] = [await anna.open(), await bert.open()]
    a.people.add(b.people.address(), 'Bert')
    const read = (): string[] => (bert.client?.lines(anna.key) ?? []).flatMap(({ who, text }) => (who === 'them' ? [text] : []))
    a.say(bert.key, 'Have a good journey')
    await world.pass(10 * MINUTE, () => read().length === 1)
    b.say(anna.key, 'Thank you')
    await world.pass(5 * MINUTE)
    const said = read()
    bert.kill()

    for (let day = 1; day <= days; day++) {
      const morning = world.clock.now
      const client = anna.client ?? await anna.open()
      for (let at = 1; at <= texts; at++) {
        said.push(`day ${day}, ${at}`)
        client.say(bert.key, said.at(-1)!)
        await world.pass(20 * MINUTE / texts)
      }
      anna.kill()
      await world.pass(morning + DAY - world.clock.now)
    }
    await bert.open()
    await world.pass(2 * HOUR, () => read().length === said.length)
    await world.pass(MINUTE)
    const got = read()
    const missing = said.filter((text) => !got.includes(text))
    if (missing.length) return [`${missing.length} of ${said.length} texts never came, the first of them "${missing[0]}"`]
    return got.join() === said.join() ? [] : ['the texts stand in another order, or twice']
  } finally {
    for (const person of [anna, bert]) person.kill()
    await world.end()
  }
}

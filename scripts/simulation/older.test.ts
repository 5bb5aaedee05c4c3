/** Two clients whose core knows no mail: files go by the older roads. */
import { afterEach, expect, test, vi } from 'vitest'
import { Person, World } from './world.ts'

vi.setConfig({ testTimeout: 60_000 })
const SECOND = 1000
const MINUTE = 60 * SECOND

let world: World
let anna: Person
let bert: Person
const until = async (done: () => boolean, ms = 10 * MINUTE): Promise<void> => {
  await world.pass(ms, done)
  expect(done()).toBe(true)
}
const read = (person: Person, from: Person): string[] =>
  person.client!.lines(from.key).filter(({ who }) => who === 'them').map(({ text }) => text)

async function talk(): Promise<void> {
  world = await World.make(1, 3, false)
  anna = new Person(world, 'anna')
  bert = new Person(world, 'bert')
  const cards = [(await anna.open()).card(), (await bert.open()).card()]
  anna.client!.add(cards[1]!, 'Bert', false)
  bert.client!.add(cards[0]!, 'Anna', false)
  await world.pass(SECOND)
  anna.client!.say(bert.key, 'hello')
  await until(() => read(bert, anna).length === 1)
  bert.client!.say(anna.key, 'hi')
  await until(() => read(anna, bert).length === 1)
}
afterEach(async () => {
  for (const person of [anna, bert]) person.kill()
  await world.end()
})

test('texts find their way through mailboxes of the first form', async () => {
  await talk()
  anna.client!.say(bert.key, 'and again')
  await until(() => read(bert, anna).length === 2)
})

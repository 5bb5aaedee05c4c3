/** Two clients whose core knows no mail: files go by the older roads. */
import { afterEach, expect, test, vi } from 'vitest'
import { Person, World } from './world.ts'

vi.setConfig({ testTimeout: 300_000 })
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
  const cards = [(await anna.open()).people.address(), (await bert.open()).people.address()]
  anna.client!.people.add(cards[1]!, 'Bert')
  bert.client!.people.add(cards[0]!, 'Anna')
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

const content = (length: number): Uint8Array => Uint8Array.from({ length }, (_, i) => (i * 31 + (i >> 8)) & 255)
const fileAt = (person: Person, from: Person, name: string) => person.client!.files(from.key).find((file) => file.name === name)
const wholeAt = async (person: Person, from: Person, name: string): Promise<Uint8Array> => {
  let whole: Uint8Array | null = null
  void fileAt(person, from, name)!.read().then((got) => (whole = got))
  await until(() => !!whole)
  return whole!
}

test('a small file goes over the session in pieces, a large one through a channel of its own', async () => {
  await talk()
  for (const [name, size, byItself] of [['note', 100_000, true], ['film', 400_000, false]] as const) {
    const bytes = content(size)
    void anna.client!.attach(bert.key, name, bytes)
    await until(() => !!fileAt(bert, anna, name))
    if (!byItself) void fileAt(bert, anna, name)!.fetch()
    await until(() => fileAt(bert, anna, name)!.state.kind === 'here')
    expect(Buffer.compare(await wholeAt(bert, anna, name), bytes)).toBe(0)
    await until(() => fileAt(anna, bert, name)!.state.kind === 'here')
  }
})

test('what was half received goes on after a restart', async () => {
  await talk()
  const bytes = content(250_000)
  void anna.client!.attach(bert.key, 'note', bytes)
  await until(() => Object.values(bert.client!.state.incomingFiles).some(({ chunks }) => Object.keys(chunks).length > 1))
  bert.kill()
  await world.pass(SECOND)
  await bert.open()
  await until(() => !!fileAt(bert, anna, 'note'))
  expect(Buffer.compare(await wholeAt(bert, anna, 'note'), bytes)).toBe(0)
})

/** Everybody who can be met can be written to, and still can after links were taken back, phones replaced and old copies opened. */
import { afterEach, expect, test, vi } from 'vitest'
import { Person, World } from './world.ts'

vi.setConfig({ testTimeout: 300_000 })

const SECOND = 1000
const MINUTE = 60 * SECOND
const DAY = 24 * 60 * MINUTE

let world: World
let people: Person[] = []
afterEach(async () => {
  for (const person of people) person.kill()
  await world.end()
})
const until = async (what: string, done: () => boolean, ms = 10 * MINUTE): Promise<void> => {
  await world.pass(ms, done)
  expect(done(), `${what}\n${world.told.slice(-20).join('\n')}`).toBe(true)
}
const settled = async <T>(work: Promise<T>): Promise<T> => {
  let answer: { is: T } | undefined
  void work.then((is) => (answer = { is }))
  await until('an answer', () => !!answer)
  return answer!.is
}
const hears = (person: Person, other: Person, text: string): boolean =>
  !!person.client?.state.contacts[other.key] && person.client.lines(other.key).some((line) => line.who === 'them' && line.text === text)
/** Whoever reads that a text was not sent presses "retry". */
async function bothWrite(anna: Person, bert: Person, when: string, ms: number): Promise<void> {
  for (const [one, other] of [[bert, anna], [anna, bert]] as const) {
    one.client!.say(other.key, when)
    await until(`${other.name} reads ${one.name} ${when}`, () => {
      one.client!.retry(other.key)
      return hears(other, one, when)
    }, ms)
  }
}

/** How Bert comes to know Anna. Clara is their friend. */
const WAYS: Record<string, (anna: Person, bert: Person, clara: Person) => Promise<void>> = {
  'her address': async (anna, bert) => void bert.client!.people.add(anna.client!.people.address(), 'Anna'),
  'an invitation': async (anna, bert) => void bert.client!.people.add(await settled(anna.client!.people.invite()), 'Anna'),
  'a web link': async (anna, bert) => void bert.client!.people.add(anna.client!.people.link(), 'Anna'),
  'a friend who passes her on': async (anna, bert, clara) => void bert.client!.people.add(clara.client!.people.share(anna.key), 'Anna'),
  'a common group': async (anna, bert, clara) => {
    const { id } = clara.client!.groups.create('Chess', [anna.key, bert.key]) as { id: string }
    await until('the invitations', () => [anna, bert].every(({ client }) => client!.state.groups[id]?.myRole === 'invited'))
    for (const { client } of [anna, bert]) client!.groups.accept(id)
  },
}

test.each(Object.keys(WAYS))('met by %s, they write to each other, and still do without links, on new phones, and with copies of a month ago', { tags: 'long' }, async (way) => {
  world = await World.make(1, 3)
  world.scale = 1
  const [anna, bert, clara] = (people = ['anna', 'bert', 'clara'].map((name) => new Person(world, name))) as [Person, Person, Person]
  for (const person of people) await person.open()
  // Clara came by links, which both have taken back since.
  for (const person of [anna, bert]) {
    clara.client!.people.add(person.client!.people.link(), person.name)
    await bothWrite(person, clara, 'hello', 5 * MINUTE)
    await settled(person.client!.people.takeBack(person.client!.state.invites[0]!.label))
  }
  await WAYS[way]!(anna, bert, clara)
  await world.pass(MINUTE)
  await bothWrite(anna, bert, 'a minute later', 3 * MINUTE)

  for (const { client } of [anna, bert]) for (const { label } of client!.state.invites) await settled(client!.people.takeBack(label))
  await bothWrite(anna, bert, 'without links', 3 * MINUTE)
  const copies = [anna, bert].map(({ disk }) => disk.copy())

  const onCopy = async (when: string, all = [anna, bert].map(({ disk }) => disk.copy())): Promise<void> => {
    for (const [at, person] of [anna, bert].entries()) {
      person.kill()
      person.disk.putBack(all[at]!, true)
      await settled((await person.open()).putBack())
    }
    await bothWrite(anna, bert, when, 3 * 60 * MINUTE)
  }
  await onCopy('on new phones')
  for (const person of people) person.kill()
  await world.rest(30 * DAY)
  await onCopy('with copies of a month ago', copies)
})

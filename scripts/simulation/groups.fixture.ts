/** People in a group, each in a client of their own. */
import { afterEach, expect, vi } from 'vitest'
import { Person, World } from './world.ts'

vi.setConfig({ testTimeout: 300_000 })

export const SECOND = 1000
export const MINUTE = 60 * SECOND

export let world: World
export let people: Person[] = []
/** How much shorter waits of minutes and days are. */
let scale = 0.05
export const shorten = (by: number): void => void (scale = by)

/** The first one knows all the others, who know nobody. */
export async function gather(...names: string[]): Promise<Person[]> {
  world = await World.make(1, 3)
  world.scale = scale
  people = names.map((name) => new Person(world, name))
  const [first, ...others] = people
  await first!.open()
  for (const other of others) first!.client!.people.add((await other.open()).people.address(), other.name)
  await world.pass(SECOND)
  return people
}
afterEach(async () => {
  scale = 0.05
  for (const person of people) person.kill()
  await world.end()
})

export const until = async (done: () => boolean, ms = 8 * MINUTE): Promise<void> => {
  await world.pass(ms, done)
  expect(done()).toBe(true)
}
export const group = (person: Person) => Object.values(person.client!.state.groups)[0]
export const texts = (person: Person): string[] => (group(person)?.messages ?? []).map(({ text }) => text ?? '')
export const all = (...who: Person[]) => (is: (person: Person) => boolean): boolean => who.every(is)

/** Everybody has accepted. */
export async function found(...names: string[]): Promise<{ id: string; all: Person[] }> {
  const [creator, ...others] = await gather(...names)
  const made = creator!.client!.groups.create('Chess', others.map(({ key }) => key))
  if ('err' in made) throw new Error(made.err)
  await until(() => all(...others)((person) => group(person)?.myRole === 'invited'))
  for (const other of others) other.client!.groups.accept(made.id)
  return { id: made.id, all: people }
}

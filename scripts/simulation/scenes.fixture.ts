/** Two people in their clients, and what each of them reads. */
import { afterEach, expect, vi } from 'vitest'
import { heldBelow } from './folder.ts'
import { Person, World } from './world.ts'

// Minutes of two clients are played in seconds, and in more of them on a busy machine.
vi.setConfig({ testTimeout: 300_000 })

export const SECOND = 1000
export const MINUTE = 60 * SECOND

export let world: World
export let anna: Person
export let bert: Person
/** Both have added each other; nobody has written yet, and nobody looks at the chat. */
export async function meet(relays = 3, change?: (world: World) => void): Promise<void> {
  world = await World.make(1, relays)
  change?.(world)
  anna = new Person(world, 'anna')
  bert = new Person(world, 'bert')
  const cards = [(await anna.open()).people.address(), (await bert.open()).people.address()]
  anna.client!.people.add(cards[1]!, 'Bert')
  bert.client!.people.add(cards[0]!, 'Anna')
  for (const { client } of [anna, bert]) client!.look(undefined)
  await world.pass(SECOND)
}
afterEach(async () => {
  for (const person of [anna, bert]) person.kill()
  await world.end()
})
export const say = (person: Person, ...texts: string[]): void => texts.forEach((text) => person.client!.say(peerOf(person).key, text))
export const peerOf = (person: Person): Person => (person === anna ? bert : anna)
export const lines = (person: Person, who: 'me' | 'them') => person.client!.lines(peerOf(person).key).filter((line) => line.who === who)
export const read = (person: Person): string[] => lines(person, 'them').map((line) => line.text)
/** As the marks show: an hourglass, one tick, two, an eye. */
export const marks = (person: Person): string[] =>
  lines(person, 'me').map(({ pending, failed, st, read }) => (failed ? '!' : pending ? '…' : read ? 'eye' : '✓'.repeat(st)))
export const until = async (done: () => boolean, ms = 5 * MINUTE): Promise<void> => {
  await world.pass(ms, done)
  expect(done()).toBe(true)
}

export const files = (person: Person) => person.client!.files(peerOf(person).key)
export const kinds = (person: Person) => files(person).map(({ name, state }) => `${name} ${state.kind}`)
export const content = (length: number): Uint8Array => Uint8Array.from({ length }, (_, i) => i * 7 + (i >> 11))
export const same = async (person: Person, at: number, bytes: Uint8Array): Promise<boolean> => {
  const read = files(person)[at]!.read()
  let whole: Uint8Array | null = null
  void read.then((got) => (whole = got))
  await until(() => !!whole)
  return Buffer.compare(whole!, bytes) === 0
}
/** They have written to each other. */
export async function talk(relays = 3): Promise<void> {
  await meet(relays)
  say(anna, 'hello')
  await until(() => read(bert).length === 1)
  say(bert, 'hi')
  await until(() => read(anna).length === 1)
}

/** Mailboxes of files that the relays still hold. */
export const held = (): number => heldBelow(world.folder)
export const relaysForget = async (): Promise<void> => {
  for (let hour = 0; hour < 48 && held(); hour++) await world.pass(60 * MINUTE)
  expect(held()).toBe(0)
}

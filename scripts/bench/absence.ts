/**
 * Two thousand texts after a week away, from ten of three hundred people: `npm run bench absence`. Played in time that is
 * counted and not waited for, so it shows the pace of asking alone; a slow device may add to it.
 */
import { unhex } from '../../src/base/bytes.ts'
import { DAY_MS, MINUTE_MS } from '../../src/base/time.ts'
import type { Contact } from '../../src/state/types.ts'
import { Person, World } from '../simulation/world.ts'
import { oldAccount } from './old.ts'
import { heading, row } from './table.ts'

const WRITERS = 10
const TEXTS = Number(process.env.TEXTS ?? 200)
const PEOPLE = 300
const LONGEST_MS = 90 * MINUTE_MS

/** Everybody else, who says nothing but is asked for all the same. */
function addSilent(reader: Person): void {
  const { state } = reader.client!
  const { contacts, sessions } = JSON.parse(oldAccount().inner) as { contacts: Record<string, { dh: string }>; sessions: Record<string, string> }
  for (const [key, stored] of Object.entries(contacts).slice(0, PEOPLE - WRITERS)) {
    state.contacts[key] = { ...stored, sign: unhex(key), dh: unhex(stored.dh), messages: [], archSeq: 0 } as unknown as Contact
    state.sessions[key] = unhex(sessions[key]!)
  }
}

const world = await World.make(1, 3)
world.scale = 1
const reader = new Person(world, 'reader')
const writers = Array.from({ length: WRITERS }, (_, at) => new Person(world, `writer ${at}`))
const heard = (): number => writers.reduce((sum, { key }) => sum + reader.client!.lines(key).filter(({ who }) => who === 'them').length, 0)
const until = async (what: string, done: () => boolean): Promise<void> => {
  await world.pass(LONGEST_MS, done)
  if (!done()) throw new Error(`${what}: not in time, ${heard()} texts came`)
}
try {
  const card = (await reader.open()).people.address()
  for (const writer of writers) {
    const client = await writer.open()
    reader.client!.people.add(client.people.address(), writer.name)
    client.people.add(card, 'reader')
    client.say(reader.key, 'hello')
  }
  await until('the first texts', () => heard() === WRITERS)
  for (const { key } of writers) reader.client!.say(key, 'hi')
  await until('the answers', () => writers.every((writer) => writer.client!.lines(reader.key).some(({ who }) => who === 'them')))
  await world.pass(MINUTE_MS)
  reader.kill()
  for (const writer of writers) for (let at = 0; at < TEXTS; at++) writer.client!.say(reader.key, `text ${at}`)
  await until('all on their relays', () => writers.every((writer) => writer.client!.lines(reader.key).every(({ who, st }) => who !== 'me' || st > 0)))
  for (const writer of writers) writer.kill()
  reader.turnClock(7 * DAY_MS)
  await reader.open()
  addSilent(reader)
  const from = world.clock.now
  const all = WRITERS * (TEXTS + 1)
  heading(`${WRITERS * TEXTS} texts after a week away, from ${WRITERS} of ${PEOPLE} people`)
  for (const part of [0.1, 0.5, 1]) {
    await until(`${part * 100} %`, () => heard() >= WRITERS + part * (all - WRITERS))
    row(`${part * 100} % of them are there`, `${((world.clock.now - from) / MINUTE_MS).toFixed(1)} min`)
  }
} finally {
  await world.end()
}
process.exit()

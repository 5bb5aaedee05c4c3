/**
 * Somebody goes away for weeks, and their friend writes to them every day; or the friend goes, too, after some days. All waits are at
 * their full length. In the end each text stands with its reader once, in its place, and says so at its writer; or it is red there, and
 * comes once it is sent again.
 */
import { Person, World } from './world.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

export interface Away {
  days: number
  /** A day. */
  texts: number
  /** What they had said before. */
  history: number
  /** The writer goes, too. */
  both: boolean
}

/** What people may have in common, each beside each. */
export const AWAY: Away[] = [14, 35, 50].flatMap((days) => [5, 40, 200].flatMap((texts) => [0, 1000, 10_000].flatMap((history) =>
  [false, true].map((both) => ({ days, texts, history, both })))))

export interface Outcome {
  said: number
  /** While only the reader was there, and in all. */
  alone: number
  came: number
  /** Red at their writer, and then sent again. */
  red: number
  outOfPlace: number
  faults: string[]
}

/** Days on which the writer still is there, where both go. */
const FIRST_DAYS = 3

export async function playAway({ days, texts, history, both }: Away): Promise<Outcome> {
  const world = await World.make(days * 1000 + texts, 3)
  world.scale = 1
  const [anna, bert] = [new Person(world, 'anna'), new Person(world, 'bert')]
  const said: string[] = []
  const got = (): string[] => bert.client!.lines(anna.key).flatMap(({ who, text }) => (who === 'them' && !text.startsWith('long ago') ? [text] : []))
  const say = async (name: string, count: number): Promise<void> => {
    for (let at = 1; at <= count; at++) {
      said.push(`${name}, ${at}`)
      anna.client!.say(bert.key, said.at(-1)!)
      await world.pass(3 * SECOND)
    }
  }
  try {
    const [a, b] = [await anna.open(), await bert.open()]
    a.people.add(b.people.address(), 'Bert')
    await say('before', 1)
    await world.pass(10 * MINUTE, () => !!b.state.contacts[anna.key]?.messages.length)
    b.say(anna.key, 'Thank you')
    await world.pass(3 * MINUTE)
    if (history) for (const [one, other] of [[anna, bert], [bert, anna]] as const) {
      one.client!.remember(other.key, Array.from({ length: history }, (_, at) => ({ who: (at % 2 === 0) === (one === anna) ? 'me' : 'them', text: `long ago, ${at}` })))
    }
    await world.pass(3 * MINUTE)
    bert.kill()

    for (let day = 1; day <= days; day++) {
      const morning = world.clock.now
      if (!both || day <= FIRST_DAYS) {
        if (!anna.client) await anna.open()
        await say(`day ${day}`, texts)
        await world.pass(5 * MINUTE)
        anna.kill()
      }
      await world.pass(morning + DAY - world.clock.now)
    }

    // The reader comes first, and alone; then both come every day.
    await bert.open()
    await world.pass(20 * MINUTE)
    const alone = got().length
    const unclear = (): number => {
      const here = new Set(got())
      return anna.client!.lines(bert.key).filter(({ who, text, failed, st }) => who === 'me' && !text.startsWith('long ago') && (here.has(text) ? st !== 2 : !failed)).length
    }
    for (let day = 1; day <= 3; day++) {
      await anna.open()
      await say(`back ${day}`, 2)
      bert.client!.say(anna.key, `back ${day}`)
      for (let minutes = 0; minutes < 4 * 60 && unclear(); minutes += 5) await world.pass(5 * MINUTE)
      if (!unclear() || day === 3) break
      anna.kill()
      bert.kill()
      await world.pass(DAY)
      await bert.open()
    }
    const outcome = judge(said, got(), anna, bert)
    if (outcome.red) {
      // Everything that is offered to be sent again arrives, too.
      anna.client!.retry(bert.key)
      await world.pass(3 * HOUR, () => new Set(got()).size === said.length)
      if (new Set(got()).size < said.length) outcome.faults.push(`${said.length - new Set(got()).size} did not come when they were sent again`)
    }
    return { said: said.length, alone, ...outcome }
  } finally {
    for (const person of [anna, bert]) person.kill()
    await world.end()
  }
}

function judge(said: readonly string[], got: readonly string[], anna: Person, bert: Person): Omit<Outcome, 'said' | 'alone'> {
  const here = new Set(got)
  const mine = new Map(anna.client!.lines(bert.key).map((line) => [line.text, line]))
  const faults: string[] = []
  const fault = (what: string, texts: readonly string[]): void => void (texts.length && faults.push(`${texts.length} ${what}: ${texts[0]} … ${texts.at(-1)}`))
  const red = said.filter((text) => mine.get(text)?.failed)
  fault('are gone here', said.filter((text) => !mine.has(text)))
  fault('came twice', got.filter((text, at) => got.indexOf(text) < at))
  fault('came, and are red', red.filter((text) => here.has(text)))
  fault('came, and lack their second tick', said.filter((text) => here.has(text) && mine.get(text)?.st !== 2))
  fault('never came, and look sent', said.filter((text) => !here.has(text) && !red.includes(text)))
  const places = new Map(said.map((text, at) => [text, at]))
  return { came: here.size, red: red.length, outOfPlace: outOfPlace(got.flatMap((text) => places.get(text) ?? [])), faults }
}

/** How few would have to move, so that all stand in their order. */
function outOfPlace(row: readonly number[]): number {
  const ends: number[] = []
  for (const one of row) {
    const at = ends.findIndex((end) => end >= one)
    ends[at < 0 ? ends.length : at] = one
  }
  return row.length - ends.length
}

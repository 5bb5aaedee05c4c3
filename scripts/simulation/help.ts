/** The last thing that somebody does with an account: forced to open it they end it, and the friend whom they named hears of that. */
import type { Chance } from './clock.ts'
import type { Copy } from './disk.ts'
import type { Person, World } from './world.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND
const DAY = 24 * 60 * MINUTE
const OWN = 'the sea was calm all day'
const EMERGENCY = 'Nine black cats, one roof'
const WORDS = 'They are at the door'

/** `newPhone`: opens an older copy of somebody's device. */
export async function callForHelp(world: World, people: readonly Person[], chance: Chance, newPhone: (person: Person, copy: Copy) => Promise<void>): Promise<string[]> {
  // Their devices may reach different ones.
  if (!world.isLinked) await world.link()
  const [person, friend] = (chance.oneIn(2) ? people : [...people].reverse()) as [Person, Person]
  const { key } = person
  const done = async <T>(work: Promise<T>): Promise<T | undefined> => {
    let answer: { is: T } | undefined
    void work.then((is) => (answer = { is }))
    await world.pass(MINUTE, () => answer !== undefined)
    return answer?.is
  }
  const { help } = person.client!
  if (!(await done(help.setPasswords(OWN, EMERGENCY)))) return [`${person.name} gets no passwords`]
  person.password = OWN
  const named = await done(help.callFor(friend.client!.people.address(), WORDS))
  if (!named?.ok) return [`${person.name} can name nobody: ${named?.err}`]
  world.tell(`${person.name} names ${friend.name}: ${help.stand().text}`)

  let copy: Copy | undefined
  for (let visits = chance.whole(4); visits > 0; visits--) {
    for (const one of people) one.kill()
    await world.rest(chance.pick([0.5, 3, 7, 14, 28]) * DAY)
    if (chance.oneIn(2)) copy ??= friend.disk.copy()
    await person.open()
    if (!chance.oneIn(3)) await friend.open()
    await world.pass(chance.between(0.2, 2) * MINUTE)
  }
  for (const one of people) one.kill()
  if (copy && chance.oneIn(2)) await newPhone(friend, copy)

  for (const line of person.lines) line.set(chance.pick(['up', 'up', 'down', 'silent']))
  person.password = EMERGENCY
  world.tell(`${person.name} types the emergency password`)
  if (chance.oneIn(2)) world.clock.after(chance.between(0, 8) * SECOND, () => person.kill(chance.oneIn(2)))
  await person.open().catch(() => {})
  await world.pass(10 * SECOND)
  for (const one of people) one.kill()
  await world.rest(chance.pick([0, 0, 0.1, 1, 5]) * DAY)
  for (const line of person.lines) line.set('up')
  // Where it was cut short before anything was gone, they are asked once more, and type the same.
  await person.open()
  await friend.open()
  await world.pass(10 * MINUTE, () => friend.client!.help.calls(key).length > 0)
  await world.pass(2 * MINUTE)
  const calls = friend.client!.help.calls(key)
  return [
    ...(person.key === key ? [`the account of ${person.name} is still there`] : []),
    ...(calls.length === 1 && calls[0] === WORDS ? [] : [`${friend.name} reads ${calls.length} calls for help: ${calls.join(', ')}`]),
  ]
}

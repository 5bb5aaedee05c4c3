// @module-tag long
/**
 * Somebody presses, puts the phone away, and the page dies so many seconds later. What the screen said by then is so: either the others
 * have it, or it says that they don't yet. The next start brings it to all of them.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { Person, World } from './world.ts'

vi.setConfig({ testTimeout: 900_000 })
const SECOND = 1000
const MINUTE = 60 * SECOND
/** Not even the quickest hand closes a page within the press. */
const CLOSED_AFTER = [0.05, 1, 3, 10]

let world: World
let anna: Person
let friends: Person[] = []
afterEach(async () => {
  for (const person of [anna, ...friends]) person.kill()
  await world.end()
})
const until = async (done: () => boolean, what: string, ms = 10 * MINUTE): Promise<void> => {
  await world.pass(ms, done)
  expect(done(), `${what}\n${world.told.slice(-30).join('\n')}`).toBe(true)
}

/** Anna has written with each of them. */
async function meet(count: number): Promise<void> {
  world = await World.make(1, 3)
  world.scale = 1
  anna = new Person(world, 'anna')
  await anna.open()
  friends = Array.from({ length: count }, (_, at) => new Person(world, `friend${at}`))
  for (const friend of friends) {
    const client = await friend.open()
    anna.client!.people.add(client.people.address(), friend.name)
    client.people.add(anna.client!.people.address(), 'Anna')
    anna.client!.say(friend.key, 'hello')
  }
  await until(() => friends.every(({ client }) => client!.lines(anna.key).length === 1), 'the first words')
  for (const { client } of friends) client!.say(anna.key, 'hi')
  await until(() => friends.every(({ key }) => anna.client!.lines(key).length === 2), 'the answers')
}
async function group(): Promise<string> {
  const made = anna.client!.groups.create('Class', friends.map(({ key }) => key))
  if ('err' in made) throw new Error(made.err)
  await until(() => friends.every(({ client }) => client!.state.groups[made.id]?.myRole === 'invited'), 'the invitations')
  for (const { client } of friends) client!.groups.accept(made.id)
  await world.pass(MINUTE)
  // From here on they can tell each other what one of them heard.
  for (const { client, name } of friends) client!.groups.say(made.id, name)
  await until(() => friends.every(({ client }) => client!.state.groups[made.id]!.messages.length === friends.length), 'a round of words', 70 * MINUTE)
  await world.pass(2 * MINUTE)
  return made.id
}

interface Press {
  people: number
  /** What there has to be before the press. */
  before?(round: number): Promise<void>
  act(round: number): unknown
  /** A clock, or "Sending": somebody has not heard yet. */
  says(round: number): boolean
  /** Everybody has heard. */
  reached(round: number): boolean
  /** Who presses, where it is not Anna. */
  by?(round: number): Person
}

const bert = (): Person => friends[0]!
const heard = (text: string) => (): boolean => bert().client!.lines(anna.key).some((line) => line.text === text)
const clock = (text: string): boolean => anna.client!.lines(bert().key).some((line) => line.text === text && line.pending)
let id = ''
const groupHas = (text: string) => (person: Person): boolean => !!person.client!.state.groups[id]?.messages.some((m) => m.text === text)
const said = async (text: string): Promise<void> => {
  anna.client!.groups.say(id, text)
  await until(() => friends.every(groupHas(text)), 'what is to be taken back')
}
const spreads = (): boolean => anna.client!.groups.saysSending(id)
/** Whoever leaves or ends a group looks at "Sending" for so long. */
let parting = false
const part = async (person: Person, press: () => unknown): Promise<void> => {
  parting = true
  press()
  await person.client!.groups.parted(id)
  parting = false
}
let outcome = ''
const post = (n: number, bytes: number): unknown => anna.client!.channels.post(id, `post ${n}`, bytes ? [new Uint8Array(bytes)] : [])
const follow = async (): Promise<void> => {
  if (id) return
  id = anna.client!.channels.create('News')!
  await world.pass(30 * SECOND)
  bert().client!.channels.follow(anna.client!.state.channels[id]!.card)
  await world.pass(30 * SECOND)
}
const own = (n: number) => anna.client!.channels.posts(id).find(({ text }) => text === `post ${n}`)
/** Until it is taken, the words stay in the field. */
const posting = (n: number): boolean => !own(n) || !!own(n)!.pend
const posted = (n: number): boolean => bert().client!.channels.posts(id).some(({ text }) => text === `post ${n}`)

const PRESSES: Record<string, Press> = {
  'a text to a friend': {
    people: 1, act: (n) => anna.client!.say(bert().key, `late ${n}`), says: (n) => clock(`late ${n}`), reached: (n) => heard(`late ${n}`)(),
  },
  'a file of 200 KB': {
    people: 1, act: (n) => anna.client!.attach(bert().key, `file ${n}`, Uint8Array.from({ length: 200_000 }, (_, i) => i * 7 + (i >> 11))),
    says: (n) => anna.client!.files(bert().key).find(({ name }) => name === `file ${n}`)?.state.kind === 'sending' || clock(`file ${n}`),
    reached: (n) => bert().client!.files(anna.key).some(({ name }) => name === `file ${n}`),
  },
  'a text deleted for both': {
    people: 1,
    async before(n) {
      anna.client!.say(bert().key, `regretted ${n}`)
      await until(heard(`regretted ${n}`), 'what is to be deleted')
      await world.pass(10 * SECOND)
    },
    act: (n) => anna.client!.takeBack(bert().key, `regretted ${n}`),
    says: () => anna.client!.saysSending(bert().key), reached: (n) => !heard(`regretted ${n}`)(),
  },
  'a chat cleared for both': {
    people: 1,
    async before(n) {
      anna.client!.say(bert().key, `between us ${n}`)
      await until(heard(`between us ${n}`), 'what is to be cleared')
      await world.pass(10 * SECOND)
    },
    act: () => anna.client!.clear(bert().key, true),
    says: () => anna.client!.saysSending(bert().key), reached: (n) => !heard(`between us ${n}`)(),
  },
  'a text to a group of seven': {
    people: 7, act: (n) => anna.client!.groups.say(id, `no school ${n}`),
    says: (n) => !!anna.client!.state.groups[id]!.messages.find(({ text }) => text === `no school ${n}`)?.pending,
    reached: (n) => friends.every(groupHas(`no school ${n}`)),
  },
  'a group text deleted for all': {
    people: 7, before: (n) => said(`regretted ${n}`),
    act: (n) => anna.client!.groups.takeBack(id, anna.client!.state.groups[id]!.messages.find(({ text }) => text === `regretted ${n}`)!.id),
    says: spreads, reached: (n) => !friends.some(groupHas(`regretted ${n}`)),
  },
  'a member removed': {
    people: 7, act: (n) => anna.client!.groups.remove(id, friends[n]!.key),
    says: spreads,
    reached: (n) => friends.slice(CLOSED_AFTER.length).every(({ client }) => !client!.state.groups[id]!.roster.includes(friends[n]!.key)),
  },
  'a group renamed': {
    people: 7, act: (n) => anna.client!.groups.rename(id, `Class ${n}`),
    says: spreads, reached: (n) => friends.every(({ client }) => client!.state.groups[id]!.name === `Class ${n}`),
  },
  'a first text, by a link': {
    people: 1,
    async before(n) {
      const newcomer = new Person(world, `newcomer${n}`)
      friends.push(newcomer)
      await newcomer.open()
      await world.pass(20 * SECOND)
      expect(anna.client!.people.add(newcomer.client!.people.link(), 'somebody new')).toBeNull()
      await world.pass(2 * SECOND)
    },
    act: (n) => anna.client!.say(friends[n + 1]!.key, 'nice to meet you'),
    says: (n) => anna.client!.lines(friends[n + 1]!.key).some(({ pending }) => pending),
    reached: (n) => friends[n + 1]!.client!.lines(anna.key).some(({ text }) => text === 'nice to meet you'),
  },
  'a person deleted for both': {
    people: 4,
    act: (n) => {
      outcome = ''
      void anna.client!.deleteForBoth(friends[n]!.key).then((what) => (outcome = what))
    },
    says: () => outcome !== 'asked' && outcome !== 'later', reached: (n) => !friends[n]!.client!.state.contacts[anna.key]?.messages.length,
  },
  'a post in a channel': { people: 1, before: follow, act: (n) => post(n, 0), says: posting, reached: posted },
  'a post with a photo': { people: 1, before: follow, act: (n) => post(n, 300_000), says: posting, reached: posted },
  'a group left': {
    people: 7, by: (n) => friends[n]!, act: (n) => part(friends[n]!, () => friends[n]!.client!.groups.leave(id)), says: () => parting,
    reached: (n) => [anna, ...friends.slice(CLOSED_AFTER.length)].every(({ client }) => !client!.state.groups[id]!.roster.includes(friends[n]!.key)),
  },
  'a group ended': {
    people: 7,
    async before(n) {
      if (n) id = await group()
    },
    act: () => part(anna, () => anna.client!.groups.disband(id)), says: () => parting,
    reached: () => friends.every(({ client }) => client!.state.groups[id]?.over !== undefined || !client!.state.groups[id]),
  },
}

test.each(Object.entries(PRESSES))('%s, and the page dies at once, or 1, 3 or 10 seconds later', async (_press, press) => {
  await meet(press.people)
  id = press.people === 7 ? await group() : ''
  for (const [round, seconds] of CLOSED_AFTER.entries()) {
    await press.before?.(round)
    const who = press.by?.(round) ?? anna
    void press.act(round)
    who.show(undefined)
    await world.pass(seconds * SECOND)
    const says = press.says(round)
    const waits = who.client!.isSending()
    who.kill()
    world.tell(`closed after ${seconds} s: ${says ? 'says that it is on its way' : 'says nothing'}`)
    await world.pass(2 * MINUTE)
    // Each of the others looks in once more that evening, and they tell each other.
    for (const other of says || press.reached(round) ? [] : [anna, ...friends].filter((one) => one !== who)) {
      other.kill()
      await other.open()
      await world.pass(MINUTE)
    }
    const reached = press.reached(round)
    if (says) expect(waits, `${seconds} s: a lock would cut it off`).toBe(true)
    else expect(reached, `${seconds} s: looked done, and was not\n${world.told.slice(-20).join('\n')}`).toBe(true)
    await who.open()
    parting = false
    outcome = 'later'
    // It still stood in the field, and stands there again.
    if (press.says === posting && !own(round)) void press.act(round)
    await until(() => press.reached(round), `${seconds} s: the next start`)
    await world.pass(MINUTE)
    expect(press.says(round), 'says so for ever').toBe(false)
  }
})

test('a text to a group of seven has left in whole 15 seconds later, though the phone was put away at once', async () => {
  await meet(7)
  id = await group()
  // Her client may just be telling people that she is here, and each of them costs the two seconds that a copy does.
  await until(() => !Object.keys(anna.client!.state.outFrames).length, 'nothing else on its way')
  anna.client!.groups.say(id, 'no school')
  anna.show(undefined)
  await until(() => !anna.client!.state.groups[id]!.messages.at(-1)!.pending, 'the last copy', 15 * SECOND)
  anna.kill()
  await until(() => friends.every(groupHas('no school')), 'all have it', 30 * SECOND)
})

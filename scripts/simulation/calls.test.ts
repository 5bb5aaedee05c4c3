/** Calls between two whole clients over real relays; only the sound is a hum. */
import { afterEach, expect, test, vi } from 'vitest'
import { Person, World } from './world.ts'

vi.setConfig({ testTimeout: 300_000 })
const SECOND = 1000
const MINUTE = 60 * SECOND

let world: World
let anna: Person
let bert: Person
let people: Person[]
const keyOf = (person: Person): string => (person === anna ? bert : anna).key
const call = (person: Person) => person.client!.call
const stateOf = (person: Person) => call(person).now()?.state
const log = (person: Person) => call(person).log(keyOf(person))
const until = async (done: () => boolean, ms = MINUTE): Promise<void> => {
  await world.pass(ms, done)
  expect(done(), world.told.slice(-30).join('\n')).toBe(true)
}

/** Everybody has written with Anna, and takes calls. */
async function meet(...names: string[]): Promise<void> {
  world = await World.make(1, 3)
  world.scale = 1
  people = ['anna', 'bert', ...names].map((name) => new Person(world, name))
  ;[anna, bert] = people as [Person, Person]
  for (const person of people) {
    await person.open()
    call(person).allow(true)
  }
  for (const other of people.slice(1)) {
    anna.client!.people.add(other.client!.people.address(), other.name)
    other.client!.people.add(anna.client!.people.address(), 'anna')
    anna.client!.say(other.key, 'hello')
    await until(() => other.client!.lines(anna.key).length > 0, 5 * MINUTE)
    other.client!.say(anna.key, 'hi')
    await until(() => anna.client!.lines(other.key).length > 1, 5 * MINUTE)
  }
  for (const { client } of people) client!.look(undefined)
}
async function talk(): Promise<void> {
  void call(anna).start(bert.key)
  await until(() => stateOf(bert) === 'ringing_in' && stateOf(anna) === 'ringing_out')
  void call(bert).accept()
  await until(() => stateOf(anna) !== 'ringing_out', 20 * SECOND)
  // From here on two seconds are what people take for at once.
  await until(() => hears(anna, 1) && hears(bert, 1), 2 * SECOND)
}
const heard = (person: Person): number => call(person).now()?._rx ?? 0
const hears = (person: Person, more: number): boolean => heard(person) >= more

afterEach(async () => {
  for (const person of people) person.kill()
  await world.end()
})

test('a call rings, is answered and heard on both sides, and leaves one line in each chat', async () => {
  await meet()
  await talk()
  await world.pass(20 * SECOND)
  expect(heard(anna)).toBeGreaterThan(400)
  expect(heard(bert)).toBeGreaterThan(400)
  call(bert).hangUp()
  await until(() => !call(anna).now())
  expect([log(anna), log(bert)]).toEqual([['out answered'], ['in answered']])
})

test('when both press at the same moment one of them rings, and answering connects', async () => {
  await meet()
  void call(anna).start(bert.key)
  void call(bert).start(anna.key)
  await until(() => [anna, bert].some((person) => stateOf(person) === 'ringing_in'))
  const callee = stateOf(anna) === 'ringing_in' ? anna : bert
  await world.pass(10 * SECOND)
  void call(callee).accept()
  await until(() => hears(anna, 50) && hears(bert, 50), 20 * SECOND)
})

test('whoever calls anew after a crash reaches the other, who still hears the old call ring', async () => {
  await meet()
  for (const [caller, callee] of [[anna, bert], [bert, anna]] as const) {
    void call(caller).start(callee.key)
    await until(() => stateOf(callee) === 'ringing_in')
    caller.kill()
    await caller.open()
    call(caller).allow(true)
    const old = call(callee).now()!.callId
    void call(caller).start(callee.key)
    await until(() => !!call(callee).now() && call(callee).now()!.callId !== old, 2 * MINUTE)
    void call(callee).accept()
    await until(() => hears(anna, 50) && hears(bert, 50), 30 * SECOND)
    call(caller).hangUp()
    await until(() => !call(callee).now())
  }
})

test('sound is back within 12 seconds when the relay of the call dies, one side loses its network for five, or walks into another one', async () => {
  await meet()
  await talk()
  const place = () => world.relays.findIndex(({ line }) => line.includes(call(anna).now()!.meeting!._winRelay!))
  await world.pass(5 * SECOND)
  await world.relays[place()]!.close()
  let before = heard(anna)
  await world.pass(12 * SECOND)
  expect(heard(anna)).toBeGreaterThan(before + 20)
  await world.pass(5 * SECOND)

  bert.lines.forEach((line) => line.set('down'))
  await world.pass(5 * SECOND)
  bert.lines.forEach((line) => line.set('up'))
  before = heard(anna)
  await world.pass(12 * SECOND)
  expect(heard(anna)).toBeGreaterThan(before + 20)
  expect([stateOf(anna), stateOf(bert)]).toEqual(['active', 'active'])

  for (const person of [anna, bert]) {
    person.lines.forEach((line) => line.strand())
    await world.pass(3 * SECOND)
    before = heard(anna)
    await world.pass(9 * SECOND)
    expect(heard(anna)).toBeGreaterThan(before + 20)
  }

  // Where a school lets one server through, and says so of the others.
  const open = (place() + 1) % 3
  anna.lines.forEach((line, at) => (at === open ? line.strand() : line.set('down')))
  await world.pass(SECOND)
  before = heard(anna)
  await world.pass(11 * SECOND)
  expect(heard(anna)).toBeGreaterThan(before + 20)
})

test('nobody learns from a call whether somebody invisible, or without calls, is there', async () => {
  await meet()
  const sent = () => bert.client!.spent(anna.key).count
  bert.client!.status('invisible')
  await world.pass(MINUTE)
  const before = sent()
  void call(anna).start(bert.key)
  await until(() => stateOf(bert) === 'ringing_in')
  await world.pass(10 * SECOND)
  expect(stateOf(anna)).toBe('outgoing')
  call(anna).hangUp()
  await until(() => !call(bert).now())
  expect(log(bert)).toEqual(['in missed'])

  call(bert).allow(false)
  void call(anna).start(bert.key)
  await world.pass(MINUTE)
  expect([call(bert).now(), log(bert)]).toEqual([null, ['in missed']])
  expect(sent()).toBe(before)
})

test('a declined call says so, and whoever calls somebody on the phone hears that the line is busy', async () => {
  await meet('carl')
  void call(anna).start(bert.key)
  await until(() => stateOf(bert) === 'ringing_in')
  call(bert).reject()
  await until(() => !call(anna).now())
  expect([log(anna), log(bert)]).toEqual([['out declined'], ['in declined']])

  await talk()
  const carl = people[2]!
  void call(carl).start(anna.key)
  await until(() => call(carl).log(anna.key).length > 0)
  expect(call(carl).log(anna.key)).toEqual(['out busy'])
  const before = heard(bert)
  await world.pass(5 * SECOND)
  expect(heard(bert)).toBeGreaterThan(before + 80)
  expect(call(anna).log(carl.key)).toEqual([])
})

test.each([
  ['deleted', () => call(anna).forget(bert.key)],
  ['blocked', () => call(anna).block(bert.key)],
  // Who only wants to listen on deletes nothing at home.
  ['deleted by the other side’s order', () => call(bert).orderWipe(anna.key)],
])('a call ends on both sides when one of the two is %s', async (_how, part) => {
  await meet()
  await talk()
  void part()
  await until(() => !call(anna).now() && !call(bert).now(), 30 * SECOND)
})

test('a caller whose clock is hours slow is heard, and whoever was away only reads that they called', async () => {
  await meet()
  await world.pass(2 * MINUTE)
  anna.turnClock(-120 * MINUTE)
  void call(anna).start(bert.key)
  await until(() => stateOf(bert) === 'ringing_in')
  call(anna).hangUp()
  await until(() => !call(bert).now())

  await world.pass(5 * SECOND)
  anna.turnClock(120 * MINUTE)
  bert.kill()
  void call(anna).start(bert.key)
  await world.pass(10 * SECOND)
  anna.kill()
  await world.pass(20 * MINUTE)
  await bert.open()
  call(bert).allow(true)
  await until(() => log(bert).length === 2)
  expect([call(bert).now(), log(bert), bert.client!.state.contacts[anna.key]!.unread]).toEqual([null, ['in missed', 'in missed'], 2])
})

test('whoever answers a caller whose page has closed meanwhile waits for nobody', async () => {
  await meet()
  void call(anna).start(bert.key)
  await until(() => stateOf(bert) === 'ringing_in')
  anna.kill()
  await anna.open()
  await world.pass(5 * SECOND)
  void call(bert).accept()
  await until(() => !call(bert).now(), 10 * SECOND)
})

test.each([['caller', 'out', 'in'], ['callee', 'in', 'out']])('a call that fails at the %s’s microphone failed on both sides', async (who, own, others) => {
  await meet()
  const [mute, other] = who === 'caller' ? [anna, bert] : [bert, anna]
  call(mute).loseMicrophone()
  void call(anna).start(bert.key)
  await until(() => stateOf(bert) === 'ringing_in' && stateOf(anna) === 'ringing_out')
  void call(bert).accept()
  await until(() => !call(anna).now() && !call(bert).now())
  expect([log(mute), log(other)]).toEqual([[`${own} failed`], [`${others} failed`]])
})

test('a relay that answers nothing holds up no call, whichever it is', async () => {
  await meet()
  for (let silent = 0; silent < world.relays.length; silent++) {
    void call(anna).start(bert.key)
    await until(() => stateOf(bert) === 'ringing_in' && stateOf(anna) === 'ringing_out')
    for (const person of people) person.lines[silent]!.set('silent')
    void call(bert).accept()
    await until(() => hears(anna, 1) && hears(bert, 1), 15 * SECOND)
    call(bert).hangUp()
    for (const person of people) {
      person.lines[silent]!.set('up')
      person.lines[silent]!.cut()
    }
    await until(() => !call(anna).now())
    await world.pass(MINUTE)
  }
})

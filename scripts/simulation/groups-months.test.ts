/** Ordinary groups for two months: everybody looks in once a day, some are on holiday, some get a new phone, and members come and go. */
import { expect, test, vi } from 'vitest'
import { all, gather, group, MINUTE, SECOND, shorten, texts, until, world } from './groups.fixture.ts'
import type { Person } from './world.ts'

vi.setConfig({ testTimeout: 1_200_000 })
const DAY = 24 * 60 * MINUTE
const DAYS = 60
/** Whoever is away when somebody is removed never reads that one's last texts: on these days all are at home. */
const REMOVED = 20
const ADDED = 30
const LEFT = 40

const isAway = (day: number, nth: number): boolean => (day < REMOVED - 8 || day > REMOVED) && day < DAYS - 1 && (day + 7 * nth) % 23 < 5

test.each([['a family', 4], ['a family with grandparents', 5], ['a club', 7], ['a class', 9]])('in two months %s reads all that was written while each of them was in, and nothing else', { tags: 'long' }, async (_name, size) => {
  shorten(1)
  const people = await gather(...Array.from({ length: size }, (_, at) => `p${at}`))
  const [founder, removed, leaver] = people as [Person, Person, Person]
  const late = people.at(-1)!
  let members = people.filter((one) => one !== late)
  const { id } = founder.client!.groups.create('Us', members.slice(1).map(({ key }) => key)) as { id: string }
  const join = async (...whom: Person[]): Promise<void> => {
    await until(() => all(...whom)((person) => group(person)?.myRole === 'invited'), 120 * MINUTE)
    for (const person of whom) person.client!.groups.accept(id)
  }
  await join(...members.slice(1))
  const said: { text: string; to: readonly Person[] }[] = []

  for (let day = 0; day < DAYS; day++) {
    const home = people.filter((_, nth) => !isAway(day, nth) || (day === ADDED && [0, size - 1].includes(nth)))
    for (const person of home) {
      if (person.client) continue
      const isNewPhone = (day + 11 * people.indexOf(person)) % 40 === 17
      if (isNewPhone) person.disk.putBack(person.disk.copy(), true)
      await person.open()
      if (isNewPhone) void person.client!.putBack()
    }
    await world.pass(10 * SECOND)
    const known = members
    if (day === REMOVED) {
      founder.client!.groups.remove(id, removed.key)
      members = members.filter((one) => one !== removed)
    } else if (day === ADDED) {
      founder.client!.groups.add(id, late.key)
      members = [...members, late]
      await join(late)
    } else if (day === LEFT && home.includes(leaver)) {
      leaver.client!.groups.leave(id)
      members = members.filter((one) => one !== leaver)
    }
    if (known !== members) await until(() => all(...home.filter((one) => members.includes(one)))((person) => group(person)!.roster.length === members.length))
    // Who was removed does not know, and writes on.
    for (const person of home) {
      if (person === leaver && !members.includes(leaver)) continue
      if ((day + people.indexOf(person)) % Math.ceil(size / 4) || !group(person)) continue
      const text = `${person.name} on day ${day}`
      expect(person.client!.groups.say(id, text)).toBeUndefined()
      said.push({ text, to: members.includes(person) ? members : [person] })
    }
    await until(() => all(...home)((person) => !group(person)?.messages.some(({ pending }) => pending)), 30 * MINUTE)
    await world.pass(20 * SECOND)
    if (day === DAYS - 1) break
    for (const person of people) person.kill()
    await world.pass(DAY)
  }
  await world.pass(5 * MINUTE)
  const expected = (person: Person): string[] => said.filter(({ to }) => to.includes(person)).map(({ text }) => text).sort()
  for (const person of [...members, removed]) expect(texts(person).sort(), person.name).toEqual(expected(person))
  for (const person of members) expect(group(person)!.headHash).toBe(group(founder)!.headHash)
})

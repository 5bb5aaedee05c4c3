/** Whose data is used up still has 64 kilobits a second. */
import { expect, test, vi } from 'vitest'
import { Person, World } from './world.ts'

vi.setConfig({ testTimeout: 300_000 })
const MINUTE = 60_000

test('texts and a photo of 300 KB come and go at 64 kilobits a second', { tags: 'long' }, async () => {
  const world = await World.make(1, 3)
  world.scale = 1
  const [anna, bert] = ['anna', 'bert'].map((name) => new Person(world, name)) as [Person, Person]
  const until = async (done: () => boolean, ms: number): Promise<void> => {
    await world.pass(ms, done)
    expect(done()).toBe(true)
  }
  const reads = (reader: Person, writer: Person, text: string) => (): boolean => reader.client!.lines(writer.key).some((line) => line.text === text)
  const file = (of: Person, from: Person, name: string) => of.client!.files(from.key).find((one) => one.name === name)
  await anna.open()
  anna.client!.people.add((await bert.open()).people.address(), 'Bert')
  anna.client!.say(bert.key, 'hello')
  await until(reads(bert, anna, 'hello'), 5 * MINUTE)
  bert.client!.say(anna.key, 'hi')
  await until(reads(anna, bert, 'hi'), 5 * MINUTE)

  anna.up.rate = anna.down.rate = 8000
  for (const [writer, reader] of [[anna, bert], [bert, anna]] as const) {
    void writer.client!.attach(reader.key, writer.name, new Uint8Array(300_000), true)
    writer.client!.say(reader.key, 'look')
    await until(reads(reader, writer, 'look'), 5 * MINUTE)
    await until(() => !!file(reader, writer, writer.name), 15 * MINUTE)
    void file(reader, writer, writer.name)!.fetch()
    await until(() => file(reader, writer, writer.name)!.state.kind === 'here', 30 * MINUTE)
  }
  for (const person of [anna, bert]) person.kill()
  await world.end()
})

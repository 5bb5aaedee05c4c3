/** Remembers what was said and what people saw of it, and tells in the end what went wrong. */
import type { Line } from './client.ts'
import type { Person, World } from './world.ts'

export class Judge {
  readonly #world: World
  readonly #people: readonly [Person, Person]
  readonly #said: { text: string; at: number }[] = []
  /** When a person first saw each text. */
  readonly #seen = new Map<Person, Map<string, number>>()
  /** What a person had read when an old copy was put back: it may come again, and then late. */
  readonly #relived = new Map<Person, Set<string>>()
  /** Number of the first text that a device put back must not lose. */
  #heldFrom = Infinity
  /** Moments at which some relay was out of somebody's reach. */
  readonly #troubles: number[] = []

  constructor(world: World, people: readonly [Person, Person]) {
    this.#world = world
    this.#people = people
    for (const person of people) this.#seen.set(person, new Map())
  }

  other(person: Person): Person {
    return this.#people[person === this.#people[0] ? 1 : 0]
  }

  linesOf(person: Person): readonly Line[] {
    return person.client?.lines(this.other(person).key) ?? []
  }

  /** A new text of the person. */
  next(person: Person): string {
    const text = `${person.name}${this.#said.length + 1}`
    this.#said.push({ text, at: this.#world.clock.now })
    return text
  }

  look(): void {
    const { now } = this.#world.clock
    if (!this.#world.whole(this.#people)) this.#troubles.push(now)
    for (const [person, known] of this.#seen) {
      for (const { who, text } of this.linesOf(person)) if (who === 'them' && !known.has(text)) known.set(text, now)
    }
  }

  putBack(person: Person): void {
    this.#relived.set(person, new Set(this.#seen.get(person)!.keys()))
  }

  /**
   * A device that was put back whole cannot know it, and spends counters again that its peer has seen: what it says until
   * the peer's next acknowledgement shows it may be lost. What is said from now on may not. False: no device was put back.
   */
  endOfTurningBack(): boolean {
    this.#heldFrom = this.#said.length
    return this.#relived.size > 0
  }

  faults(): string[] {
    return this.#people.flatMap((person) => this.#between(person, this.other(person)))
  }

  #between(writer: Person, reader: Person): string[] {
    const relived = this.#relived.get(reader) ?? new Set()
    const shown = this.linesOf(reader).filter((line) => line.who === 'them').map((line) => line.text)
    const wrong = this.linesOf(writer).filter((line) => line.who === 'me').flatMap(({ text, failed, pending }) => {
      const times = shown.filter((one) => one === text).length
      if (times > 1) return [`${text} stands ${times} times with ${reader.name}`]
      if (times && pending) return [`${text} came to ${reader.name} and is still pending`]
      const excused = this.#relived.has(writer) && this.#said.findIndex((one) => one.text === text) < this.#heldFrom
      if (times || failed || relived.has(text) || excused) return []
      return [`${text} never came to ${reader.name}${pending ? ', still pending' : ''}`]
    })
    const fresh = shown.filter((text) => !relived.has(text))
    const order = fresh.map((text) => this.#said.findIndex((one) => one.text === text))
    if (order.includes(-1)) wrong.push(`${reader.name} shows what nobody said`)
    const late = order.findIndex((at, i) => i > 0 && at < order[i - 1]! && !this.#excused(at, order[i - 1]!, reader))
    if (late >= 0) wrong.push(`with ${reader.name} ${fresh[late]} stands after ${fresh[late - 1]}`)
    return wrong
  }

  /**
   * A text whose only copy lies on a relay out of reach comes late, and stands where it came. With one relay, or while all
   * are within reach, nothing overtakes anything.
   */
  #excused(late: number, before: number, reader: Person): boolean {
    const shown = this.#seen.get(reader)!.get(this.#said[before]!.text) ?? this.#world.clock.now
    return this.#world.relays.length > 1 && this.#troubles.some((at) => at >= this.#said[late]!.at && at <= shown)
  }
}

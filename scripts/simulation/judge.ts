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
  readonly #takenBack = new Set<string>()
  /** Number of the first text that also a device put back may not lose. */
  #heldFrom = Infinity
  /** Moments at which some relay was out of somebody's reach. */
  readonly #troubles: number[] = []
  /** Moments at which a device could keep nothing. */
  readonly #full: { at: number; person: Person }[] = []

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
      if (person.disk.full) this.#full.push({ at: now, person })
      for (const { who, text } of this.linesOf(person)) if (who === 'them' && !known.has(text)) known.set(text, now)
    }
  }

  putBack(person: Person): void {
    this.#relived.set(person, new Set(this.#seen.get(person)!.keys()))
  }

  takenBack(text: string): void {
    this.#takenBack.add(text)
  }

  get putBackSome(): boolean {
    return this.#relived.size > 0
  }

  /**
   * A device that was put back whole cannot know it, and spends counters again that its peer has seen: what it says until
   * the peer's next acknowledgement shows it may be lost or late. What is said from now on may not.
   */
  holdFromNow(): void {
    this.#heldFrom = this.#said.length
  }

  faults(): string[] {
    return this.#people.flatMap((person) => this.#between(person, this.other(person)))
  }

  #between(writer: Person, reader: Person): string[] {
    const relived = this.#relived.get(reader) ?? new Set()
    const excused = (text: string): boolean =>
      relived.has(text) || (this.#relived.has(writer) && this.#said.findIndex((one) => one.text === text) < this.#heldFrom)
    // It was fetched by a device that could not keep it, and ended. A day later its writer sends it again.
    const unkept = (text: string): boolean => {
      const { at } = this.#said.find((one) => one.text === text)!
      return this.#full.some((moment) => moment.person === reader && moment.at >= at)
    }
    const shown = this.linesOf(reader).filter((line) => line.who === 'them').map((line) => line.text)
    const wrong = this.linesOf(writer).filter((line) => line.who === 'me').flatMap(({ text, failed, pending }) => {
      const times = shown.filter((one) => one === text).length
      if (times > 1) return [`${text} stands ${times} times with ${reader.name}`]
      if (times && pending) return [`${text} came to ${reader.name} and is still pending`]
      if (times || failed || excused(text) || (!pending && unkept(text))) return []
      return [`${text} never came to ${reader.name}${pending ? ', still pending' : ''}`]
    })
    for (const text of this.#relived.has(reader) ? [] : shown) {
      // A crash before anything was saved undoes the deletion too.
      const deleted = this.#takenBack.has(text) && !this.linesOf(writer).some((line) => line.text === text)
      if (deleted && !excused(text)) wrong.push(`${text} was taken back and still stands with ${reader.name}`)
    }
    const fresh = shown.filter((text) => !excused(text))
    const order = fresh.map((text) => this.#said.findIndex((one) => one.text === text))
    if (order.includes(-1)) wrong.push(`${reader.name} shows what nobody said`)
    const late = order.findIndex((at, i) => i > 0 && at < order[i - 1]! && !this.#excused(at, order[i - 1]!, reader))
    if (late >= 0) wrong.push(`with ${reader.name} ${fresh[late]} stands after ${fresh[late - 1]}`)
    return wrong
  }

  /**
   * A text comes late, and stands where it came, when its only copy lies on a relay out of reach, or when the device that
   * fetched it ended before it could keep it. Otherwise nothing overtakes anything.
   */
  #excused(late: number, before: number, reader: Person): boolean {
    const said = this.#said[late]!.at
    const shown = this.#seen.get(reader)!.get(this.#said[before]!.text) ?? this.#world.clock.now
    const between = (at: number): boolean => at >= said && at <= shown
    return (this.#world.relays.length > 1 && this.#troubles.some(between))
      || this.#full.some(({ at, person }) => person === reader && between(at))
  }
}

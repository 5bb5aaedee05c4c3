/** Remembers what was said and what people saw of it, and tells in the end what went wrong. */
import type { Line } from './client.ts'
import type { Person, World } from './world.ts'

/** Lines that a phone shows at once. */
const IN_SIGHT = 12
/** A text that came late stands where it came if its reader was so far beyond its place, before `next`, as not to see it there. */
export function wasPassed(lines: readonly Line[], text: string, next: string): boolean {
  const at = (one: string): number => lines.findIndex((line) => line.text === one)
  return at(text) - at(next) > IN_SIGHT
}

interface Moment {
  at: number
  person: Person
}

export class Judge {
  readonly #world: World
  readonly #people: readonly [Person, Person]
  readonly #said: { text: string; at: number }[] = []
  /** When a person first saw each text. */
  readonly #seen = new Map<Person, Map<string, number>>()
  /** How much had been said when an old copy of the person's device was put back. */
  readonly #putBack = new Map<Person, number>()
  /** The most counters that were ever spent on each session, by person and session. */
  readonly #spent = new Map<string, number>()
  /** The person's device could keep nothing. */
  readonly #full: Moment[] = []
  /** The person lacked the secret for some text. */
  readonly #closed: Moment[] = []
  /** Who deleted a text on both sides, and who only on their own. */
  readonly #takenBack = new Map<string, Person>()
  readonly #takenAway = new Set<string>()
  /** What had been taken back when a person's device was copied. */
  readonly #knownToCopy = new Map<Person, ReadonlySet<string>>()
  readonly #timed = new Set<string>()
  /** From this one on, also a device put back must lose nothing. */
  #heldFrom = Infinity

  readonly #placeOf = (text: string): number => this.#said.findIndex((one) => one.text === text)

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

  /** A new text of the person. `timed`: it is to disappear after it was read. */
  next(person: Person, timed = false): string {
    const text = `${person.name}${this.#said.length + 1}`
    if (timed) this.#timed.add(text)
    this.#said.push({ text, at: this.#world.clock.now })
    return text
  }

  look(): void {
    const at = this.#world.clock.now
    for (const [person, known] of this.#seen) {
      const { name, count, most } = this.#counters(person)
      this.#spent.set(name, Math.max(count, most))
      if (person.disk.full) this.#full.push({ at, person })
      if (person.client?.closed(this.other(person).key)) this.#closed.push({ at, person })
      for (const { who, text } of this.linesOf(person)) if (who === 'them' && !known.has(text)) known.set(text, at)
    }
  }

  takenBack(text: string, by: Person): void {
    this.#takenBack.set(text, by)
  }
  takenAway(text: string, by: Person): void {
    if (by !== this.#writerOf(text)) this.#takenAway.add(text)
  }
  readonly #writerOf = (text: string): Person => this.#people.find((person) => text.startsWith(person.name))!

  copied(person: Person): void {
    this.#knownToCopy.set(person, new Set(this.#takenBack.keys()))
  }
  putBack(person: Person): void {
    this.#putBack.set(person, this.#said.length)
    // The old copy knows nothing of what was asked for after it was made: a request that had not left yet is gone, and one that was
    // heard is not made again.
    for (const [text, by] of this.#takenBack) {
      if ((by === person || this.#writerOf(text) === person) && !this.#knownToCopy.get(person)!.has(text)) this.#takenBack.delete(text)
    }
  }
  get putBackSome(): boolean {
    return this.#putBack.size > 0
  }

  #counters(person: Person): { name: string; count: number; most: number } {
    const { session, count } = person.client?.spent(this.other(person).key) ?? { session: null, count: 0 }
    const name = `${person.name} ${session}`
    return { name, count, most: this.#spent.get(name) ?? 0 }
  }
  /** Somebody's next text takes a counter that was spent before their device was put back. */
  get spendsAgain(): boolean {
    return this.#people.some((person) => {
      const { count, most } = this.#counters(person)
      return count < most
    })
  }
  /**
   * A device that was put back whole cannot know it, and spends counters again that its peer has seen: what it says until
   * an acknowledgement shows it, or until those counters are used up, may be lost or late. What is said from now on may not.
   */
  holdFromNow(): void {
    this.#heldFrom = this.#said.length
  }

  faults(): string[] {
    return this.#people.flatMap((person) => this.#between(person, this.other(person)))
  }

  #between(writer: Person, reader: Person): string[] {
    // A reader put back had fetched some of what was said before. It may come again, and then late.
    const free = Math.max(this.#putBack.get(reader) ?? 0, this.#putBack.has(writer) ? this.#heldFrom : 0)
    // Fetched by a device that could not keep it, and ended. Its writer sends it again a day later.
    const unkept = (text: string): boolean =>
      this.#full.some(({ at, person }) => person === reader && at >= this.#said[this.#placeOf(text)]!.at)
    const written = this.linesOf(writer).filter((line) => line.who === 'me')
    const shown = this.linesOf(reader).filter((line) => line.who === 'them').map((line) => line.text)

    // A crash before anything was saved undoes the deletion too.
    const deleted = (text: string): boolean => {
      const by = this.#takenBack.get(text)
      return !!by && !this.linesOf(by).some((line) => line.text === text) && !unkept(text)
    }
    // Before the first answer nobody learns who reads them.
    const mayBeUnaware = !!reader.client?.state.contacts[writer.key]?.unknown
    const wrong = written.flatMap(({ text, failed, pending, read }) => {
      const times = shown.filter((one) => one === text).length
      if (times > 1) return [`${text} stands ${times} times with ${reader.name}`]
      if (times && pending) return [`${text} came to ${reader.name} and is still pending`]
      if (deleted(text)) return [`${text} was taken back and still stands with ${writer.name}`]
      if (failed || this.#placeOf(text) < free) return []
      if (this.#timed.has(text) && !mayBeUnaware) return [`${text} was to disappear and still stands with ${writer.name}`]
      if (read && !this.#seen.get(reader)!.has(text)) return [`${text} is marked as read, but never came`]
      if (times) return read || mayBeUnaware ? [] : [`${reader.name} read ${text}, and ${writer.name} does not know`]
      if (this.#takenAway.has(text) || (!pending && unkept(text))) return []
      return [`${text} never came to ${reader.name}${pending ? ', still pending' : ''}`]
    })
    if (shown.some((text) => this.#placeOf(text) < 0)) wrong.push(`${reader.name} shows what nobody said`)

    const judged = shown.filter((text) => this.#placeOf(text) >= free)
    for (const text of judged) {
      if (deleted(text)) wrong.push(`${text} was taken back and still stands with ${reader.name}`)
      if (this.#timed.has(text)) wrong.push(`${text} was to disappear and still stands with ${reader.name}`)
    }
    const order = judged.map(this.#placeOf)
    const late = order.findIndex((at, i) => i > 0 && at < order[i - 1]! && !this.#excused(judged[i]!, written, reader))
    if (late >= 0) wrong.push(`with ${reader.name} ${judged[late]} stands after ${judged[late - 1]}`)
    return wrong
  }

  /**
   * A late text takes its place. It stands where it came only if it had to be sent again, for then its counter tells no order;
   * if it was closed until the person entered the secret; or if its reader had passed its place.
   */
  #excused(text: string, written: readonly Line[], reader: Person): boolean {
    const place = this.#placeOf(text)
    const shown = this.#seen.get(reader)!.get(text)!
    return !!written.find((line) => line.text === text)?.again
      || this.#closed.some(({ at, person }) => person === reader && at >= this.#said[place]!.at && at <= shown)
      || wasPassed(this.linesOf(reader), text, this.linesOf(reader).find((line) => line.who === 'them' && this.#placeOf(line.text) > place)!.text)
  }
}

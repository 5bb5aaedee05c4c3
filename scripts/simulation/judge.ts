/** Remembers what was said and what people saw of it, and tells in the end what went wrong. */
import type { Line } from './client.ts'
import type { Person, World } from './world.ts'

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
  /** Some relay was out of the person's reach. */
  readonly #cutOff: Moment[] = []
  /** The person's device could keep nothing. */
  readonly #full: Moment[] = []
  /** The person lacked the secret for some text. */
  readonly #closed: Moment[] = []
  readonly #takenBack = new Set<string>()
  /** From this one on, also a device put back must lose nothing. */
  #heldFrom = Infinity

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
    const at = this.#world.clock.now
    for (const [person, known] of this.#seen) {
      const { name, count, most } = this.#counters(person)
      this.#spent.set(name, Math.max(count, most))
      if (!this.#world.reached(person)) this.#cutOff.push({ at, person })
      if (person.disk.full) this.#full.push({ at, person })
      if (person.client?.closed(this.other(person).key)) this.#closed.push({ at, person })
      for (const { who, text } of this.linesOf(person)) if (who === 'them' && !known.has(text)) known.set(text, at)
    }
  }

  takenBack(text: string): void {
    this.#takenBack.add(text)
  }

  putBack(person: Person): void {
    this.#putBack.set(person, this.#said.length)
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
    const placeOf = (text: string): number => this.#said.findIndex((one) => one.text === text)
    // Fetched by a device that could not keep it, and ended. Its writer sends it again a day later.
    const unkept = (text: string): boolean =>
      this.#full.some(({ at, person }) => person === reader && at >= this.#said[placeOf(text)]!.at)
    const written = this.linesOf(writer).filter((line) => line.who === 'me')
    const shown = this.linesOf(reader).filter((line) => line.who === 'them').map((line) => line.text)

    const wrong = written.flatMap(({ text, failed, pending }) => {
      const times = shown.filter((one) => one === text).length
      if (times > 1) return [`${text} stands ${times} times with ${reader.name}`]
      if (times && pending) return [`${text} came to ${reader.name} and is still pending`]
      if (times || failed || placeOf(text) < free || (!pending && unkept(text))) return []
      return [`${text} never came to ${reader.name}${pending ? ', still pending' : ''}`]
    })
    if (shown.some((text) => placeOf(text) < 0)) wrong.push(`${reader.name} shows what nobody said`)

    const judged = shown.filter((text) => placeOf(text) >= free)
    for (const text of judged) {
      // A crash before anything was saved undoes the deletion too.
      const deleted = this.#takenBack.has(text) && !written.some((line) => line.text === text)
      if (deleted && !unkept(text)) wrong.push(`${text} was taken back and still stands with ${reader.name}`)
    }
    const order = judged.map(placeOf)
    const late = order.findIndex((at, i) => i > 0 && at < order[i - 1]! && !this.#excused(at, order[i - 1]!, reader))
    if (late >= 0) wrong.push(`with ${reader.name} ${judged[late]} stands after ${judged[late - 1]}`)
    return wrong
  }

  /**
   * A text comes late, and stands where it came, when its only copy lies on a relay out of reach, when the answer that held
   * it was lost on the reader's line, when the device that fetched it could not keep it, or when it was closed at first. Else
   * nothing overtakes anything.
   */
  #excused(late: number, before: number, reader: Person): boolean {
    const said = this.#said[late]!.at
    const shown = this.#seen.get(reader)!.get(this.#said[before]!.text) ?? this.#world.clock.now
    const between = ({ at }: Moment): boolean => at >= said && at <= shown
    return this.#cutOff.some((moment) => between(moment) && (this.#world.relays.length > 1 || moment.person === reader))
      || [...this.#full, ...this.#closed].some((moment) => between(moment) && moment.person === reader)
  }
}

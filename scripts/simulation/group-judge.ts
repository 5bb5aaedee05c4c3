/** Remembers what was said in a group and who was in it, and tells in the end on what its members do not agree. */
import type { GroupRecord, Message, PeerKey } from '../../src/state/types.ts'
import type { groupDeeds } from './group-deeds.ts'

/** Somebody with a device that may be off. */
export interface Member {
  readonly name: string
  readonly key: PeerKey
  readonly client: { readonly state: { readonly groups: Record<string, GroupRecord> }; readonly groups: typeof groupDeeds } | undefined
}

interface Said<Person> {
  by: Person
  text: string
  /** Whom its writer knew as members. */
  to: readonly string[]
}

export class GroupJudge<Person extends Member> {
  id = ''
  readonly #people: readonly Person[]
  readonly #said: Said<Person>[] = []
  /** How much had been said when the person's device last became one of the group's. */
  readonly #since = new Map<Person, number>()
  /** The event with which the creator's device dropped somebody: they are back once they hold what came after it. */
  readonly #dropped = new Map<Person, number>()
  #roster: readonly string[] = []
  /** Who said no, or was sent away, is not told of anything, and tells nobody. */
  readonly #apart = new Set<Person>()
  readonly #everApart = new Set<Person>()
  readonly #broughtBy = new Map<Person, Person>()
  /** How much had been said when the person's device last went back to an old copy. */
  readonly #wentBack = new Map<Person, number>()
  readonly #takenBack = new Set<string>()
  disbanded = false
  putBackSome = false
  /** Of another group of the same people. */
  beside: GroupJudge<Person> | undefined

  constructor(people: readonly Person[]) {
    this.#people = people
  }
  get creator(): Person {
    return this.#people[0]!
  }

  groupOf(person: Person): GroupRecord | undefined {
    return person.client?.state.groups[this.id]
  }
  isIn(person: Person): boolean {
    const g = this.groupOf(person)
    return !!g && !g.over && (g.myRole === 'member' || g.myRole === 'creator') && g.roster.includes(person.key)
  }
  linesOf(person: Person): readonly Message[] {
    return this.groupOf(person)?.messages.filter(({ who }) => who !== 'sys') ?? []
  }

  /** What a person's device holds, for reading a bad story. */
  show(person: Person): string {
    const g = this.groupOf(person)
    const lines = this.linesOf(person).map((m) => `${m.text}${m.pending ? '…' : ''}${m.failed ? '!' : ''}`)
    const roster = this.#people.filter(({ key }) => g?.roster.includes(key)).map(({ name }) => name).join('')
    return `-- ${person.name} (${g?.myRole}${g?.over ? ', over' : ''}) ${roster} ${g?.headSeq}: ${lines.join(' ')}`
  }

  next(by: Person): string {
    const text = `${by.name}${this.#said.length + 1}`
    this.#said.push({ by, text, to: this.groupOf(by)!.roster })
    return text
  }
  takenBack(text: string): void {
    this.#takenBack.add(text)
  }
  apart(person: Person, is: boolean): void {
    if (!is) return void this.#apart.delete(person)
    this.#apart.add(person)
    this.#everApart.add(person)
  }
  /** Who was sent away does not know, and those whom they bring in know no better. */
  broughtIn(person: Person, by: Person): void {
    this.apart(person, this.#apart.has(by))
    this.#broughtBy.set(person, by)
  }
  /** An old copy knows neither what was said after it, nor what was asked for. */
  putBack(person: Person): void {
    this.beside?.putBack(person)
    this.putBackSome = true
    this.#since.set(person, Infinity)
    this.#wentBack.set(person, this.#said.length)
    // That somebody was brought in again may be forgotten with it.
    if (person === this.creator) for (const one of this.#everApart) this.#apart.add(one)
    for (const text of this.#takenBack) if (text.startsWith(person.name)) this.#takenBack.delete(text)
  }

  look(): void {
    const known = this.groupOf(this.creator)
    if (known) {
      for (const person of this.#people) {
        if (this.#roster.includes(person.key) && !known.roster.includes(person.key)) this.#dropped.set(person, known.headSeq)
      }
      this.#roster = known.roster
    }
    for (const person of this.#people) {
      if (!person.client) continue
      const isIn = this.isIn(person) && this.groupOf(person)!.headSeq >= (this.#dropped.get(person) ?? 0)
      if (!isIn) this.#since.delete(person)
      else if (!Number.isFinite(this.#since.get(person) ?? Infinity)) this.#since.set(person, this.#said.length)
    }
  }

  /** The most that anybody holds of what the creator signed. Who left keeps a record without its members. */
  get #truth(): GroupRecord | undefined {
    const records = this.#people.flatMap((person) => this.groupOf(person) ?? [])
    const held = records.filter(({ over }) => !over)
    return (held.length ? held : records).reduce<GroupRecord | undefined>((one, other) => (one && one.headSeq >= other.headSeq ? one : other), undefined)
  }

  faults(): string[] {
    if (this.disbanded) {
      return this.#people.filter((person) => !this.#apart.has(person) && this.groupOf(person) && !this.groupOf(person)!.over)
        .map(({ name }) => `${name} still has the group that was disbanded`)
    }
    const truth = this.#truth
    if (!truth) return [] // Its founder went back to before it, and nobody had joined.
    const members = this.#people.filter((person) => truth.roster.includes(person.key) && this.isIn(person))
    return [
      ...this.#people.flatMap((person) => this.#standing(person, truth)),
      ...members.flatMap((person) => this.#agrees(person, truth)),
      ...members.flatMap((writer) => members.flatMap((reader) => (reader === writer ? [] : this.#between(writer, reader)))),
      ...members.flatMap((writer) => this.#marks(writer, members)),
    ]
  }

  #standing(person: Person, truth: GroupRecord): string[] {
    const listed = truth.roster.includes(person.key)
    if (listed === this.isIn(person) || this.#apart.has(person)) return []
    // Who brought them in was sent away before the creator had heard of them.
    if (!listed && this.#apart.has(this.#broughtBy.get(person)!)) return []
    return [listed ? `${person.name} is a ghost` : `${person.name} takes themselves for a member`]
  }

  #agrees(person: Person, truth: GroupRecord): string[] {
    const g = this.groupOf(person)!
    const wrong: string[] = []
    if (g.forkSeen) wrong.push(`${person.name} saw a fork`)
    if (g.headHash !== truth.headHash) wrong.push(`${person.name} holds another chain`)
    if ([...g.roster].sort().join() !== [...truth.roster].sort().join()) wrong.push(`${person.name} knows other members`)
    if (g.name !== truth.name || g.invitePolicy !== truth.invitePolicy) wrong.push(`${person.name} knows another name or rule`)
    return wrong
  }

  #marks(writer: Person, members: readonly Person[]): string[] {
    return this.linesOf(writer).flatMap((m) => {
      if (m.who !== 'me') return []
      const missed = members.filter(({ key }) => m.gFail?.includes(key)).map(({ name }) => name)
      if (m.pending) return [`${m.text} is still pending for ${missed.join()}`]
      return m.failed || missed.length ? [`${m.text} failed for ${missed.join()}`] : []
    })
  }

  #between(writer: Person, reader: Person): string[] {
    const shown = this.linesOf(reader).filter(({ from }) => from === writer.key).map(({ text }) => text!)
    const written = this.linesOf(writer).filter(({ who }) => who === 'me').map(({ text }) => text!)
    const free = Math.max(this.#since.get(writer) ?? Infinity, this.#since.get(reader) ?? Infinity)
    const place = (text: string): number => this.#said.findIndex((one) => one.text === text)
    const wrong = written.flatMap((text) => {
      const at = place(text)
      if (shown.includes(text) || at < free || !this.#said[at]!.to.includes(reader.key)) return []
      return [`${text} never came to ${reader.name}`]
    })
    for (const [i, text] of shown.entries()) {
      if (place(text) < 0) wrong.push(`${reader.name} shows ${text}, which nobody said`)
      // Whoever went back cannot know whether it has come since, and tries again under a number that nobody has heard.
      if (shown.indexOf(text) < i && place(text) >= (this.#wentBack.get(writer) ?? 0)) wrong.push(`${text} stands twice with ${reader.name}`)
      if (place(text) < free) continue
      if (this.#takenBack.has(text)) wrong.push(`${text} was taken back and still stands with ${reader.name}`)
      if (i && place(text) < place(shown[i - 1]!)) wrong.push(`with ${reader.name} ${text} stands after ${shown[i - 1]}`)
    }
    return wrong
  }
}

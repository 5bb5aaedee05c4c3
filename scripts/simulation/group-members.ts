/** What the members of a group do, whether whole clients are played or the groups' room alone. */
import type { Chance } from './clock.ts'
import type { GroupJudge, Member } from './group-judge.ts'

/**
 * Acts on a person's device through `groups` and tells the judge what it must remember. Choices
 * are drawn from the shared `chance`, so one draw more or less changes the rest of a seed's story.
 */
export class GroupMembers<Person extends Member> {
  constructor(
    private readonly people: readonly Person[], private readonly judge: GroupJudge<Person>, private readonly chance: Chance,
    private readonly tell: (line: string) => void,
  ) {}

  /**
   * A returned text means refusal: it is told, and `then` is skipped, so the judge hears only of
   * changes that the device took on.
   */
  #done(what: string, refused: string | undefined, then?: () => void): void {
    this.tell(`${what}${refused ? `: ${refused}` : ''}`)
    if (!refused) then?.()
  }

  say(person: Person): void {
    if (!this.judge.isIn(person)) return
    // The judge notes the text and the writer's present roster before the device sends. The fifth
    // text of a group, if a says it, is "a5".
    const text = this.judge.next(person)
    this.#done(`${person.name} says ${text}`, person.client!.groups.say(this.judge.id, text))
  }

  accept(person: Person): void {
    // Without a client there is no record either, so this also covers `client!` below.
    if (this.judge.groupOf(person)?.myRole !== 'invited') return
    this.#done(`${person.name} accepts`, person.client!.groups.accept(this.judge.id))
  }

  /** Who is invited answers; the others change who belongs to the group, as far as they may. */
  govern(person: Person): void {
    const { judge, judge: { id }, chance } = this
    const g = judge.groupOf(person)
    // Unlike say and accept, this needs a client that runs.
    const { groups } = person.client!
    if (g?.myRole === 'invited') {
      if (!chance.oneIn(6)) return this.accept(person)
      groups.decline(id)
      judge.apart(person, true)
      return this.tell(`${person.name} declines`)
    }
    if (!g || !judge.isIn(person)) return
    const dice = chance.whole(10)
    const other = chance.pick(this.people)
    const isMember = g.roster.includes(other.key)
    // Whoever is picked from outside is added, whatever the dice say. The dice count only when a
    // member is picked, which may be the person themselves.
    if (!isMember) return this.#done(`${person.name} adds ${other.name}`, groups.add(id, other.key), () => judge.broughtIn(other, person))
    if (g.myRole !== 'creator') {
      // With 3 to 9 nothing happens.
      if (dice < 3) this.#done(`${person.name} leaves`, groups.leave(id))
    } else if (dice < 3) {
      if (other !== person) this.#done(`${person.name} removes ${other.name}`, groups.remove(id, other.key), () => judge.apart(other, true))
    } else if (dice < 5) {
      // The number varies the name: at headSeq 7 it becomes "Chess 7".
      this.#done(`${person.name} names it anew`, groups.rename(id, `Chess ${g.headSeq}`))
    } else if (dice < 8) {
      const mode = chance.pick([1, 2])
      this.#done(`${person.name} lets ${mode === 1 ? 'all members' : 'admins'} invite`, groups.policy(id, mode))
    } else {
      const admin = !chance.oneIn(3)
      this.#done(`${person.name} makes ${other.name} ${admin ? 'an admin' : 'a member'}`, groups.role(id, other.key, admin))
    }
  }

  takeBack(person: Person): void {
    const own = this.judge.linesOf(person).filter(({ who }) => who === 'me')
    if (!own.length || !this.judge.isIn(person)) return
    // Only the five latest count: of twelve own messages, the eighth to the twelfth.
    const { id, text } = this.chance.pick(own.slice(-5))
    person.client!.groups.takeBack(this.judge.id, id)
    this.judge.takenBack(text!)
    this.tell(`${person.name} takes ${text} back`)
  }

  /** Presses every retry that a bubble offers. */
  retry(person: Person): void {
    if (!this.judge.isIn(person)) return
    for (const m of this.judge.linesOf(person)) {
      // A message can have members in gFail without being marked failed, and it is tried again
      // too.
      if (m.who !== 'me' || m.pending || !(m.failed || m.gFail?.length)) continue
      this.tell(`${person.name} tries ${m.text} again`)
      person.client!.groups.retry(this.judge.id, m)
    }
  }
}

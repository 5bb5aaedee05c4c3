/** Everything that the members of a group may do, and that may happen to them. */
import type { GroupJudge } from './group-judge.ts'
import { Mishaps } from './mishaps.ts'
import type { Person } from './world.ts'

const MINUTE = 60_000

export class GroupActs extends Mishaps<GroupJudge> {
  /** What people do in another group of theirs, and with each other alone. */
  async beside(acts: GroupActs): Promise<void> {
    const person = this.chance.pick(this.people.filter(({ client }) => client))
    if (!person) return
    const dice = this.chance.whole(10)
    if (dice < 5) return acts.say(person)
    if (dice < 8) return acts.#governs(person)
    if (dice < 9) return acts.#takeBack(person)
    const other = this.chance.pick(this.people)
    if (other === person || !person.client!.state.contacts[other.key]) return
    this.world.tell(`${person.name} deletes the chat with ${other.name} for both`)
    await Promise.race([person.client!.deleteForBoth(other.key), this.world.pass(1000)])
  }

  async one(): Promise<void> {
    const chance = this.chance
    if (chance.oneIn(120)) return this.night()
    const person = chance.pick(this.people)
    const dice = chance.whole(100)
    if (!person.client) {
      if (dice < 50) await person.open()
    } else if (dice < 42) {
      for (let burst = chance.oneIn(3) ? chance.whole(5) : 0; burst >= 0; burst--) this.say(person)
    } else if (dice < 60) {
      // Most of it can be done by one alone.
      this.#governs(chance.oneIn(2) && this.judge.creator.client ? this.judge.creator : person)
    } else if (dice < 64) {
      this.#takeBack(person)
    } else if (dice < 67) {
      this.retry(person)
    } else if (dice < 77) {
      await this.crash(person)
    } else if (dice < 86) {
      this.line(person)
    } else if (dice < 90) {
      await this.relay()
    } else if (dice < 92) {
      this.clock(person)
    } else if (dice < 94) {
      person.disk.flush()
    } else if (dice < 97) {
      await this.away(person)
    } else {
      await this.#backups()
    }
  }

  /**
   * All are copied, and one day most go back to their copies. The most harm is done by who signs for all: they go on as soon as they
   * see their group, and may see it first with somebody whose copy is old, too.
   */
  async #backups(): Promise<void> {
    const { people, chance, judge: { creator } } = this
    const without = people.filter((one) => !this.isCopied(one))
    const isCopying = 2 * without.length > people.length
    const whose = isCopying ? without : people.filter((one) => this.isCopied(one) && !chance.oneIn(3))
    for (const one of whose) await this.copy(one)
    if (isCopying || !whose.includes(creator)) return
    await this.world.pass(MINUTE, () => this.judge.isIn(creator))
    if (creator.client) this.#governs(creator)
  }

  say(person: Person): void {
    if (!this.judge.isIn(person)) return
    this.pressAgain(person)
    const text = this.judge.next(person)
    const refused = person.client!.groups.say(this.judge.id, text)
    this.world.tell(`${person.name} says ${text}${refused ? `: ${refused}` : ''}`)
  }

  /** Who is invited answers; the others change who belongs to the group, as far as they may. */
  #governs(person: Person): void {
    const { id } = this.judge
    const chance = this.chance
    const g = this.judge.groupOf(person)
    const { groups } = person.client!
    if (g?.myRole === 'invited') {
      if (chance.oneIn(6)) {
        groups.decline(id)
        this.judge.apart(person, true)
        return this.world.tell(`${person.name} declines`)
      }
      return this.accept(person)
    }
    if (!g || !this.judge.isIn(person)) return
    const dice = chance.whole(10)
    const other = chance.pick(this.people)
    const isMember = g.roster.includes(other.key)
    if (!isMember) return this.#done(`${person.name} adds ${other.name}`, groups.add(id, other.key), () => this.judge.broughtIn(other, person))
    if (g.myRole !== 'creator') {
      if (dice < 3) this.#done(`${person.name} leaves`, groups.leave(id))
    } else if (dice < 3) {
      if (other !== person) this.#done(`${person.name} removes ${other.name}`, groups.remove(id, other.key), () => this.judge.apart(other, true))
    } else if (dice < 5) {
      this.#done(`${person.name} names it anew`, groups.rename(id, `Chess ${g.headSeq}`))
    } else if (dice < 8) {
      const mode = chance.pick([1, 2])
      this.#done(`${person.name} lets ${mode === 1 ? 'all members' : 'admins'} invite`, groups.policy(id, mode))
    } else {
      const admin = !chance.oneIn(3)
      this.#done(`${person.name} makes ${other.name} ${admin ? 'an admin' : 'a member'}`, groups.role(id, other.key, admin))
    }
  }

  #done(what: string, refused: string | undefined, then?: () => void): void {
    this.world.tell(`${what}${refused ? `: ${refused}` : ''}`)
    if (!refused) then?.()
  }

  accept(person: Person): void {
    // A founder who waits for it hears nothing, not even that they have a group.
    this.pressAgain(person)
    if (this.judge.groupOf(person)?.myRole !== 'invited') return
    this.#done(`${person.name} accepts`, person.client!.groups.accept(this.judge.id))
  }

  /** Whose founder reads that the members' history differs, and who says that they are in it, too. */
  addForgotten(): void {
    const { judge, judge: { creator, id } } = this
    if (!judge.isIn(creator) || !judge.groupOf(creator)!.forkSeen) return
    for (const person of judge.forgotten) {
      creator.client!.people.add(person.client!.people.address(), person.name)
      this.#done(`${creator.name} adds ${person.name} again`, creator.client!.groups.add(id, person.key))
    }
  }

  #takeBack(person: Person): void {
    const own = this.judge.linesOf(person).filter(({ who }) => who === 'me')
    if (!own.length || !this.judge.isIn(person)) return
    const { id, text } = this.chance.pick(own.slice(-5))
    person.client!.groups.takeBack(this.judge.id, id)
    this.judge.takenBack(text!)
    this.world.tell(`${person.name} takes ${text} back`)
  }

  /** Presses every retry that a bubble offers. */
  retry(person: Person): void {
    if (!this.judge.isIn(person)) return
    for (const m of this.judge.linesOf(person)) {
      if (m.who !== 'me' || m.pending || !(m.failed || m.gFail?.length)) continue
      this.world.tell(`${person.name} tries ${m.text} again`)
      person.client!.groups.retry(this.judge.id, m)
    }
  }

  protected override async openOld(person: Person): Promise<void> {
    const lines = person.lines.map(({ state }) => state)
    for (const line of person.lines) line.set('down')
    const client = await person.open()
    let isSaved = false
    void client.putBack().then((saved) => (isSaved = saved))
    await this.world.pass(MINUTE, () => isSaved)
    person.lines.forEach((line, at) => line.set(lines[at]!))
  }
}

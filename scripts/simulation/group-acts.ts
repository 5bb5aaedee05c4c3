/** Everything that the members of a group may do, and that may happen to them. */
import type { GroupJudge } from './group-judge.ts'
import { GroupMembers } from './group-members.ts'
import { Mishaps } from './mishaps.ts'
import type { Person } from './world.ts'

const MINUTE = 60_000

export class GroupActs extends Mishaps<GroupJudge<Person>> {
  readonly members = new GroupMembers(this.people, this.judge, this.chance, (line) => this.world.tell(line))

  /** What people do in another group of theirs, and with each other alone. */
  async beside(acts: GroupActs): Promise<void> {
    const person = this.chance.pick(this.people.filter(({ client }) => client))
    if (!person) return
    const dice = this.chance.whole(10)
    if (dice < 5) return acts.say(person)
    if (dice < 8) return acts.#governs(person)
    if (dice < 9) return acts.members.takeBack(person)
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
      this.members.takeBack(person)
    } else if (dice < 67) {
      this.members.retry(person)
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
    if (this.judge.isIn(person)) this.pressAgain(person)
    this.members.say(person)
  }

  #governs(person: Person): void {
    // A founder who waits for an answer hears nothing, not even that they have a group.
    if (this.judge.groupOf(person)?.myRole === 'invited') this.pressAgain(person)
    this.members.govern(person)
  }

  accept(person: Person): void {
    this.pressAgain(person)
    this.members.accept(person)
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

/** Everything that two people may do, and that may happen to them. */
import type { Judge } from './judge.ts'
import { Mishaps } from './mishaps.ts'
import type { Person } from './world.ts'

const SECRET = 'plum'
const MISTYPED = 'plumm'

export class Acts extends Mishaps<Judge> {
  async one(): Promise<void> {
    const chance = this.chance
    const world = this.world
    if (chance.oneIn(80)) return this.night()
    const person = chance.pick(this.people)
    const dice = chance.whole(100)
    if (!person.client) {
      if (dice < 60) await person.open()
    } else if (chance.oneIn(20)) {
      await this.tabs(person)
    } else if (!person.client.mayChange() && !person.disk.full) {
      // A tab that only reads takes no press.
    } else if (dice < 46) {
      for (let burst = chance.oneIn(4) ? chance.whole(6) : 0; burst >= 0; burst--) this.say(person)
    } else if (dice < 50) {
      const looks = chance.oneIn(2)
      person.client.look(looks ? this.judge.other(person).key : undefined)
      world.tell(`${person.name} looks ${looks ? 'at the chat' : 'away'}`)
    } else if (dice < 53) {
      this.#takeBack(person)
    } else if (dice < 55) {
      const word = chance.pick([SECRET, SECRET, MISTYPED, undefined])
      void person.client.secret(this.judge.other(person).key, word)
      world.tell(`${person.name} ${word ? `agrees on "${word}"` : 'drops the secret'}`)
    } else if (dice < 65) {
      await this.crash(person)
    } else if (dice < 77) {
      this.line(person)
    } else if (dice < 84) {
      await this.relay()
    } else if (dice < 88) {
      this.disk(person)
    } else if (dice < 91) {
      this.clock(person)
    } else if (dice < 94) {
      const status = person.client.state.selfStatus === 'invisible' ? 'online' : 'invisible'
      person.client.status(status)
      world.tell(`${person.name} is ${status}`)
    } else if (dice < 95) {
      person.disk.flush()
    } else if (dice < 97) {
      await this.away(person)
    } else {
      await this.copy(person)
    }
  }

  /** False for somebody who does not know the other one. */
  say(person: Person): boolean {
    const { key } = this.judge.other(person)
    if (!person.client?.state.contacts[key]) return false
    this.pressAgain(person)
    const seconds = this.chance.oneIn(12) ? this.chance.pick([10, 30, 60]) : 0
    const text = this.judge.next(person, seconds > 0)
    person.client.say(key, text, seconds)
    this.world.tell(`${person.name} says ${text}${seconds ? `, to be gone ${seconds} s after it is read` : ''}`)
    return true
  }

  #takeBack(person: Person): void {
    const whose = this.chance.oneIn(3) ? 'them' : 'me'
    const lines = this.judge.linesOf(person).filter((line) => line.who === whose)
    if (!lines.length) return
    const { text } = this.chance.pick(this.chance.oneIn(4) ? lines : lines.slice(-5))
    const both = person.client!.takeBack(this.judge.other(person).key, text)
    if (both && !person.disk.full) this.judge.takenBack(text, person)
    else this.judge.takenAway(text, person)
    this.world.tell(`${person.name} takes ${text} back${both ? '' : ', here only'}`)
  }

  /**
   * Texts under a secret that one side lacks stay closed, as they should: in the end everybody has it. And everybody looks at
   * the chat again and again, and answers whom they do not know: until then nobody is told that they read.
   */
  agree(): void {
    for (const person of this.people) {
      const { key } = this.judge.other(person)
      this.pressAgain(person)
      person.client?.look(key)
      const c = person.client?.state.contacts[key]
      if (c?.unknown) this.say(person)
      if (c && (!c.psk || (c.peerPskT && c.pskT !== c.peerPskT))) void person.client!.secret(key, SECRET)
    }
  }
}

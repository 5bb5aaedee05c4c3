/** What happens to devices, their lines and the relays, whatever people do with them. */
import type { Chance } from './clock.ts'
import type { Copy } from './disk.ts'
import { WAYS_AWAY } from './person.ts'
import type { Person, World } from './world.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND

/** Whoever judges has to know that a device was put back. */
interface Witness {
  copied?(person: Person): void
  putBack(person: Person): void
}

export class Mishaps<Judge extends Witness> {
  readonly #copies = new Map<Person, Copy>()

  constructor(
    protected readonly world: World, protected readonly people: readonly Person[], protected readonly judge: Judge,
    protected readonly chance: Chance,
  ) {}

  async crash(person: Person): Promise<void> {
    person.kill(!this.chance.oneIn(3))
    if (this.chance.oneIn(2)) await person.open()
  }

  /** Zelna is open more than once, and somebody looks at one of them. */
  async tabs(person: Person): Promise<void> {
    const dice = this.chance.whole(4)
    const tab = this.chance.pick(person.tabs)
    if (dice < 2 && person.tabs.length < 3) {
      await person.open()
    } else if (dice < 3) {
      person.show(tab)
      this.world.tell(`${person.name} looks at ${tab.name}`)
    } else {
      person.close(tab)
    }
  }

  line(person: Person): void {
    const at = this.chance.whole(person.lines.length)
    const line = person.lines[at]!
    const state = this.chance.pick(['up', 'up', 'up', 'down', 'silent', 'narrow'] as const)
    const cut = state === 'up' && line.state === 'up'
    if (cut) line.cut()
    else line.set(state)
    this.world.tell(`line ${person.name}-${at} ${cut ? 'cut' : state}`)
  }

  async relay(): Promise<void> {
    const relay = this.chance.pick(this.world.relays)
    await (relay.relay ? relay.close() : relay.open())
  }

  disk(person: Person): void {
    person.disk.full = !person.disk.full
    this.world.tell(`disk of ${person.name} ${person.disk.full ? 'full' : 'has room'}`)
  }

  clock(person: Person): void {
    // A day ahead would be three weeks of the shortened waits.
    person.turnClock(this.chance.pick([-20 * 24 * 60 * MINUTE, -26 * 60 * MINUTE, -20 * MINUTE, -30 * SECOND, 30 * SECOND, 20 * MINUTE, 75 * MINUTE]))
  }

  /** Meanwhile the device may also learn what time it is. */
  async away(person: Person): Promise<void> {
    const ms = this.chance.between(1, 15) * MINUTE
    if (person.skew && this.chance.oneIn(2)) this.world.clock.after(ms / 2, () => person.turnClock(-person.skew))
    await person.away(ms, this.chance.pick(WAYS_AWAY))
  }

  protected isCopied(person: Person): boolean {
    return this.#copies.has(person)
  }
  /** A backup of the whole device is made, and one day put back. */
  async copy(person: Person): Promise<void> {
    const copy = this.#copies.get(person)
    if (!copy) {
      this.#copies.set(person, person.disk.copy())
      this.judge.copied?.(person)
      return this.world.tell(`${person.name} is copied`)
    }
    this.#copies.delete(person)
    person.kill()
    person.disk.putBack(copy, true)
    this.judge.putBack(person)
    this.world.tell(`${person.name} is put back to the copy`)
    await this.openOld(person)
  }
  protected async openOld(person: Person): Promise<void> {
    await person.open()
  }

  /** A device put back whole takes its own later keys for those of another one, and asks. */
  protected pressAgain(person: Person): void {
    if (!person.client?.state.migrated) return
    this.world.tell(`${person.name} uses the account here again`)
    void person.client.useHereAgain()
  }

  /** Devices lie switched off for eight hours, as long as the clients' shortened waits make them. */
  async night(): Promise<void> {
    const asleep = this.people.filter((person) => person.client && !this.chance.oneIn(3))
    this.world.tell('the night begins')
    for (const person of asleep) person.kill()
    await this.world.pass(8 * 60 * MINUTE * this.world.scale)
    this.world.tell('the night is over')
    for (const person of asleep) await person.open()
  }

  async mend(): Promise<void> {
    for (const relay of this.world.relays) if (!relay.relay) await relay.open()
    for (const person of this.people) {
      person.disk.full = false
      for (const line of person.lines) line.set('up')
      const client = person.client ?? (await person.open())
      if (client.state.selfStatus === 'invisible') client.status('online')
    }
    this.world.tell('everything works again')
  }
}

/** Where the people of the day live: seven relays with an operator each, who keep names together, and two sites that know three of them each. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '../../src/base/errors.ts'
import { sleep } from '../../src/base/time.ts'
import { CALL_HERE, called } from '../../test/abroad.ts'
import { chanceFrom, type Chance } from '../../test/seeded.ts'
import { openWorld, type Built, type Look, type World } from '../../test/world.ts'
import { startRelays, type RelayProcess } from '../relays.ts'
import { Friend } from './friend.ts'
import { wrongs, type Sent } from './ledger.ts'

export type Name = 'Anna' | 'Bert' | 'Clara' | 'David' | 'Emma' | 'Frida' | 'Gustav' | 'Hans' | 'Ines'

/** Where a phone keeps it. */
export type List = 'chats' | 'groups' | 'channels' | 'more'

/** Knows no person's mail, and lies about names all day. */
const LIAR = 7
/** Which of the relays that die stays away for long, and which comes back with nothing but its key. */
const LONG_DEATH = 3
const LOST_DISK = 5
const LONG_MS = 150_000
/** Until such a one counts again. */
const RECOVERY_MS = 90_000

/** What a relay says of itself, and of no other one. */
const OWN_FAULT = /trouble|disk failed/

/** What comes later than this is told, though it came. */
const SLOW_MS = 45_000

export class Town {
  /** Mishaps happen. */
  isRough = true
  readonly people = {} as Record<Name, Friend>
  readonly diary: string[] = []
  /** Hears each line of the diary while the day goes on. */
  listener: (line: string) => void = () => {}
  /** Who is in a group or reads a channel, by its name. */
  readonly circles = new Map<string, { list: List; people: string[] }>()
  /** By chat. */
  readonly #ledger = new Map<string, Sent[]>()
  readonly #begun = Date.now()
  readonly weather: Chance
  #said = 0

  private constructor(
    readonly seed: number,
    readonly relays: readonly RelayProcess[],
    readonly sites: { near: World; far: World },
    readonly vouchers: readonly string[],
    readonly leave: () => Promise<void>,
  ) {
    this.weather = chanceFrom(seed)
  }

  static async open(seed: number, built: Built): Promise<Town> {
    const home = mkdtempSync(join(tmpdir(), 'zelna-day-'))
    const heard: string[] = []
    const hear = (line: string): void => {
      heard.push(line)
      town?.note('a relay', line)
    }
    let town: Town | undefined
    const { relays, genesis, stop } = await startRelays(home, 0, { alone: 7, names: true, called, odd: { number: LIAR, script: 'day/liar.ts' }, hear })
    const near = await openWorld(relays.slice(0, 3), built, genesis)
    const far = await openWorld(relays.slice(3, 6), built, genesis)
    const vouchers = readFileSync(join(home, 'genesis.vouchers'), 'utf8').trim().split('\n')
    town = new Town(seed, relays, { near, far }, vouchers, async () => {
      const ends = await Promise.allSettled([near.end(), far.end()])
      await stop()
      rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
      const troubles = [...ends.flatMap((end) => (end.status === 'rejected' ? [(end.reason as Error).message] : [])), ...heard.filter((line) => OWN_FAULT.test(line))]
      if (troubles.length) throw new Error(troubles.join('\n'))
    })
    return town
  }

  async friend(name: Name, site: World, look: Look = {}, device = ''): Promise<Friend> {
    const network: string[] = [CALL_HERE]
    const person = await site.person(name + device, { ...look, stored: { zelna_calls: '1', ...look.stored }, before: network })
    const friend = new Friend(name, person, this, chanceFrom(this.seed * 1000 + name.charCodeAt(0)), network)
    this.people[name] = friend
    return friend
  }

  clock(): string {
    return new Date(Date.now() - this.#begun).toISOString().slice(14, 19)
  }

  note(who: string, what: string): void {
    const line = `${this.clock()} ${who}: ${what}`
    this.diary.push(line)
    this.listener(line)
  }

  tell(what: string): void {
    console.log(`  ${this.clock()}  ${what}`)
  }

  next(): number {
    return ++this.#said
  }

  /** One name for both sides of a chat between two. */
  #chat(me: string, title: string): string {
    return this.circles.has(title) ? title : [me, title].sort().join(' & ')
  }

  sent({ name }: Friend, title: string, what: string): Sent {
    const chat = this.#chat(name, title)
    const to = (this.circles.get(title)?.people ?? [title]).filter((one) => one !== name)
    const one: Sent = { by: name, to, what, at: Date.now() }
    this.#ledger.set(chat, [...(this.#ledger.get(chat) ?? []), one])
    this.note(name, `to ${title}: ${what}`)
    return one
  }

  /** What came or was said since then was on that device alone. */
  lose({ name }: Friend, since: number): void {
    for (const one of [...this.#ledger.values()].flat()) if (one.at >= since) (one.lost ??= []).push(name)
    this.note(name, 'loses the device')
  }

  arrived({ name }: Friend, text: string): void {
    const one = [...this.#ledger.values()].flat().find(({ what }) => what === text)
    const tookMs = one ? Date.now() - one.at : 0
    this.note(name, `reads: ${text}`)
    if (tookMs > SLOW_MS) this.tell(`slow: ${name} had "${text}" after ${(tookMs / 1000).toFixed(0)} s`)
  }

  /**
   * From now on one relay after the other loses its power for some seconds, until the evening; one stays dead for a while, and
   * another comes back with nothing but its key. Never two at once: beside the liar, names go on without one relay more.
   */
  async storm(): Promise<void> {
    let away: number | undefined
    for (let death = 1; this.isRough; death++) {
      await sleep(20_000 + this.weather.below(60_000))
      const drawn = this.weather.below(LIAR - 1)
      if (!this.isRough) return
      const [isLong, isLost] = [death === LONG_DEATH, death === LOST_DISK]
      const at = isLost && drawn === away ? (drawn + 1) % (LIAR - 1) : drawn
      if (isLong) away = at
      this.note(`relay ${at + 1}`, isLost ? 'burns down' : isLong ? 'killed for long' : 'killed')
      await this.relays[at]!.stop('SIGKILL')
      if (isLost) this.relays[at]!.loseDisk()
      await sleep(isLong ? LONG_MS : this.weather.below(15_000))
      await this.relays[at]!.restart()
      this.note(`relay ${at + 1}`, isLost ? 'is back with nothing but its key' : 'is back')
      if (isLost || isLong) await sleep(RECOVERY_MS)
    }
  }

  /** Whatever was open on a screen is gone. */
  async startAnew(): Promise<void> {
    for (const friend of Object.values(this.people)) {
      await friend.person.close()
      await friend.comeBack()
    }
  }

  /** Everybody looks into each of their chats. Empty: all is as it has to be. */
  async judge(): Promise<string[]> {
    const found = await Promise.all(Object.values(this.people).map(async (friend) => {
      const chats = [...this.#ledger].filter(([chat]) => (this.circles.get(chat)?.people ?? chat.split(' & ')).includes(friend.name))
      const mine: string[] = []
      for (const [chat, sent] of chats) {
        const title = this.circles.has(chat) ? chat : chat.split(' & ').find((one) => one !== friend.name)!
        const wrong = await friend.shown(title).then((shown) => wrongs(friend.name, sent, shown), (error: unknown) => [messageOf(error)])
        mine.push(...wrong.map((one) => `${friend.name}, ${title}: ${one}`))
      }
      return mine
    }))
    return found.flat()
  }
}

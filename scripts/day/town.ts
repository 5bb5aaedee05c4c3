/** Where the people of the day live: six linked relays, and two sites that know three of them each. */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { messageOf } from '../../src/base/errors.ts'
import { sleep } from '../../src/base/time.ts'
import { chanceFrom, type Chance } from '../../test/seeded.ts'
import { openWorld, type Built, type Look, type World } from '../../test/world.ts'
import { startRelays, type RelayProcess } from '../relays.ts'
import { Friend } from './friend.ts'
import { wrongs, type Sent } from './ledger.ts'

export type Name = 'Anna' | 'Bert' | 'Clara' | 'David' | 'Emma' | 'Frida' | 'Gustav'

/** Where a phone keeps it. */
export type List = 'chats' | 'groups' | 'channels'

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
    readonly leave: () => Promise<void>,
  ) {
    this.weather = chanceFrom(seed)
  }

  static async open(seed: number, built: Built): Promise<Town> {
    const home = mkdtempSync(join(tmpdir(), 'zelna-day-'))
    const { relays, stop } = await startRelays(home, 0, { alone: 6 })
    const near = await openWorld(relays.slice(0, 3), built)
    const far = await openWorld(relays.slice(3), built)
    return new Town(seed, relays, { near, far }, async () => {
      const ends = await Promise.allSettled([near.end(), far.end()])
      await stop()
      rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
      const troubles = ends.flatMap((end) => (end.status === 'rejected' ? [(end.reason as Error).message] : []))
      if (troubles.length) throw new Error(troubles.join('\n'))
    })
  }

  async friend(name: Name, site: World, look: Look = {}, device = ''): Promise<Friend> {
    const person = await site.person(name + device, { ...look, stored: { zelna_calls: '1', ...look.stored } })
    const friend = new Friend(name, person, this, chanceFrom(this.seed * 1000 + name.charCodeAt(0)))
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

  /** From now on one relay after the other loses its power for some seconds, until the evening. */
  async storm(): Promise<void> {
    while (this.isRough) {
      await sleep(20_000 + this.weather.below(60_000))
      const at = this.weather.below(this.relays.length)
      if (!this.isRough) return
      this.note(`relay ${at + 1}`, 'killed')
      await this.relays[at]!.stop('SIGKILL')
      await sleep(this.weather.below(15_000))
      await this.relays[at]!.restart()
      this.note(`relay ${at + 1}`, 'is back')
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

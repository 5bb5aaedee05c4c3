/** What people live to see of a registry of names, with whole relays and clients that believe only proofs. */
import { hex } from '../../../src/base/bytes.ts'
import type { Eyes, PlayedClaim } from './relay.ts'
import { DAY_MS, Town, type House } from './town.ts'

const NO_HOLD = { kind: 0, a: 0, b: 0 }
const LOOK_S = 3
const FRESH_S = 180
const AGAIN_MS = 30_000

export interface Played {
  figures: string
  faults: string[]
}

interface Wish extends PlayedClaim {
  since: number
  sentAt: number
  /** When a lookup first showed an owner, and whether it was this one. */
  at?: number
  isOwn?: boolean
}

/** People who claim names at three relays each, and look until they are there. */
export class People {
  readonly wishes: Wish[] = []
  constructor(private readonly town: Town, private readonly isHonest: (house: House) => boolean = () => true) {}

  async want(index: Uint8Array): Promise<Wish> {
    const { town } = this
    await this.catchUp()
    // No client builds a claim on an old block.
    while (town.clock.now / 1000 - town.eyes.pin.time > FRESH_S) {
      await town.pass(LOOK_S)
      await this.catchUp()
    }
    const wish: Wish = { ...town.eyes.claim(index), since: town.clock.now, sentAt: 0 }
    this.wishes.push(wish)
    this.send(wish)
    return wish
  }

  /** To receivers that answer, and again to others while nothing is there: as clients do. */
  send(wish: Wish): void {
    const { town } = this
    wish.sentAt = town.clock.now
    const receivers = [...town.awake].sort(() => town.chance.next() - 0.5).slice(0, 3)
    for (const house of receivers) if (this.isHonest(house)) void house.registry!.answers.take(wish.thing, NO_HOLD).catch(() => {})
  }

  async catchUp(): Promise<void> {
    const relay = this.town.chance.pick(this.town.awake)
    await this.town.answered(this.town.eyes.catchUp(relay.registry!))
  }

  /** One look at each name that is not there yet, all at once. */
  async look(): Promise<void> {
    const { town } = this
    // Over a turn, if there was one.
    await this.catchUp()
    await town.answered(Promise.all(this.wishes.filter(({ at }) => !at).map(async (wish) => {
      const state = await town.eyes.find(town.chance.pick(town.awake).registry!, wish.index).catch(() => undefined)
      if (state) Object.assign(wish, { at: town.clock.now, isOwn: hex(state.ownerKeyHash) === hex(wish.owner.hash) })
      else if (town.clock.now - wish.sentAt >= AGAIN_MS) this.send(wish)
    })))
  }

  /** A relay may be a line behind what was proven elsewhere: then it proves nothing. */
  async #seen(house: House, index: Uint8Array) {
    for (let i = 0; i < 20; i++) {
      const state = await this.town.answered(this.town.eyes.find(house.registry!, index))
      if (state) return state
      await this.town.pass(LOOK_S)
      await this.catchUp()
    }
    return undefined
  }

  /** Every name has one owner, the same at each relay: nobody who was shown one loses it. */
  async judge(houses: readonly House[] = this.town.awake): Promise<string[]> {
    const faults: string[] = []
    const owners = new Map<string, string>()
    for (const { index, owner, at, isOwn } of this.wishes) {
      if (!at) {
        faults.push(`no owner of ${hex(index).slice(0, 8)}`)
        continue
      }
      for (const house of houses) {
        const state = await this.#seen(house, index)
        const found = state && hex(state.ownerKeyHash)
        const known = owners.get(hex(index))
        if (!found || (known && known !== found) || (isOwn && found !== hex(owner.hash))) faults.push(`${hex(index).slice(0, 8)} at ${house.index}: ${found?.slice(0, 8)}`)
        if (found) owners.set(hex(index), found)
      }
    }
    return faults
  }
}

const at = (sorted: readonly number[], part: number): number => Math.round(sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * part))] ?? 0)
function timesOf(wishes: readonly Wish[]): string {
  const times = wishes.flatMap((wish) => (wish.at ? [(wish.at - wish.since) / 1000] : [])).sort((a, b) => a - b)
  return `half within ${at(times, 0.5)} s, 99 of 100 within ${at(times, 0.99)} s, all within ${at(times, 1)} s`
}

/** So many names a minute, while some relays are away. */
export async function playNames(seed: number, relays: number, away: number, names: number, perMinute: number): Promise<Played> {
  const town = await Town.found(seed, relays)
  const people = new People(town)
  await town.pass(70)
  for (const house of town.houses.slice(0, away)) town.kill(house)
  for (let made = 0; made < names || people.wishes.some((wish) => !wish.at);) {
    const due = Math.min(names, Math.floor(((town.clock.now - town.begun) / 60_000) * perMinute))
    for (; made < due; made++) await people.want(town.chance.bytes(32))
    await town.pass(LOOK_S)
    await people.look()
    if (people.wishes.some((wish) => !wish.at && town.clock.now - wish.since > 1_800_000)) break
  }
  await town.pass(60)
  const figures = `${relays} relays, ${away} away: ${names} names, ${perMinute} a minute; ${timesOf(people.wishes)}`
  return { figures, faults: await people.judge() }
}

/** Two claim each name in the same second. */
export async function playRaces(seed: number, relays: number, pairs: number): Promise<Played> {
  const town = await Town.found(seed, relays)
  const people = new People(town)
  await town.pass(70)
  for (let pair = 0; pair < pairs; pair++) {
    const index = town.chance.bytes(32)
    await people.want(index)
    await town.pass(town.chance.next())
    await people.want(index)
    if (pair % 5 === 4) await people.look()
  }
  for (let i = 0; i < 200 && people.wishes.some((wish) => !wish.at); i++) {
    await town.pass(LOOK_S)
    await people.look()
  }
  await town.pass(60)
  const faults = await people.judge()
  const winners = new Map<string, number>()
  for (const { index, isOwn } of people.wishes) winners.set(hex(index), (winners.get(hex(index)) ?? 0) + (isOwn ? 1 : 0))
  for (const [index, many] of winners) if (many !== 1) faults.push(`${index.slice(0, 8)} has ${many} winners`)
  const had = new Map(people.wishes.flatMap(({ index, isOwn, at }) => (isOwn && at ? [[hex(index), at]] : [])))
  const lost = people.wishes.filter(({ isOwn }) => isOwn === false).map((wish) => ({ ...wish, since: Math.min(wish.at!, had.get(hex(wish.index)) ?? 0) }))
  const figures = `${pairs} pairs, one owner each: ${timesOf(people.wishes)}; the other knew it after the owner: ${timesOf(lost)}`
  return { figures, faults }
}

/** All relays lose their power at once, again and again. */
export async function playCuts(seed: number, relays: number, cuts: number): Promise<Played> {
  const town = await Town.found(seed, relays)
  const people = new People(town)
  await town.pass(70)
  for (let cut = 0; cut < cuts; cut++) {
    await people.want(town.chance.bytes(32))
    await town.pass(town.chance.between(0, 90))
    await people.look()
    const { houses } = town
    for (const house of houses) town.kill(house)
    await town.pass(town.chance.between(1, 20))
    await Promise.all(houses.map((house) => town.open(house)))
    await town.pass(town.chance.between(30, 120))
    await people.look()
  }
  for (let i = 0; i < 400 && people.wishes.some((wish) => !wish.at); i++) {
    await town.pass(LOOK_S)
    await people.look()
  }
  await town.pass(60)
  const figures = `${cuts} power cuts of all relays: ${timesOf(people.wishes)}`
  return { figures, faults: await people.judge() }
}

/** Relays have said by then whom they want in the next week. */
const TOLD_S = 50 * 60
const CHANGE_WEEKS = 4
/** So old a client of the play is in the end. */
const BUILD_WEEKS = 25

/**
 * Weeks whose quiet time is skipped: names are taken, renewed, given up and taken by others, while relays join the network and
 * leave it.
 */
export async function playWeeks(seed: number, relays: number, weeks: number): Promise<Played> {
  const town = await Town.found(seed, relays + 2, Array.from({ length: relays }, (_, i) => i))
  const people = new People(town)
  const faults: string[] = []
  const kept = new Set<Wish>()
  const serials = new Map<Wish, number>()
  const builds: Eyes['checkpoint'][] = []
  let renewed = 0
  let changes = 0
  let wanted = town.file
  for (let week = 1; week <= weeks; week++) {
    await town.pass(100)
    const wish = await people.want(town.chance.bytes(32))
    if (week % 2) kept.add(wish)
    for (let i = 0; i < 200 && !wish.at; i++) {
      await town.pass(LOOK_S)
      await people.look()
    }
    if (!wish.isOwn) faults.push(`week ${week}: no name`)
    for (const one of kept) {
      const state = await town.answered(town.eyes.find(town.chance.pick(town.awake).registry!, one.index))
      if (!state || hex(state.ownerKeyHash) !== hex(one.owner.hash)) faults.push(`week ${week}: a renewed name is lost`)
      else if (state.leaseUntil * 1000 - town.clock.now < 50 * DAY_MS) {
        const serial = (serials.get(one) ?? 0) + 1
        await people.catchUp()
        const answer = await town.answered(town.chance.pick(town.awake).registry!.answers.take(town.eyes.renewal(one.index, one.owner, serial), NO_HOLD))
        if (answer?.length === 32) {
          serials.set(one, serial)
          renewed++
        }
      }
    }
    builds.push(town.eyes.checkpoint)
    await town.pass(100)
    if (week % 2) {
      // Whoever is never awake for long enough to say that it is there loses its weight, and rightly so.
      town.freeze(town.clock.now + TOLD_S * 1000)
      await town.pass(100)
    }
    // By now they are past the turn that they woke before.
    await people.catchUp()
    if (town.eyes.signers.join() !== wanted.map(({ key }) => key).sort().join()) faults.push(`week ${week}: others sign than the files say`)
    if (week % CHANGE_WEEKS === 0) {
      // Whoever has said already what the old files say may speak again a day later.
      await town.sleep(town.clock.now + DAY_MS)
      // One comes or comes back, another one goes.
      const [newcomer, ...others] = town.houses.filter((house) => !town.file.includes(house)).sort(() => town.chance.next() - 0.5)
      const gone = others.length < 2 ? town.chance.pick(town.file) : undefined
      wanted = town.file = [...town.file.filter((house) => house !== gone), newcomer!]
      changes++
      await town.pass(TOLD_S)
    }
    // To the last minutes before the next turn, or a while after it.
    const turn = Math.ceil(town.clock.now / (7 * DAY_MS)) * 7 * DAY_MS
    await town.sleep(turn + town.chance.between(-180_000, 180_000))
  }
  await town.pass(200)
  const old = await town.newEyes(builds.at(-BUILD_WEEKS))
  await town.answered(old.catchUp(town.awake[0]!.registry!))
  const last = people.wishes.at(-1)!
  if (!(await town.answered(old.find(town.awake[0]!.registry!, last.index)))) faults.push('a client of half a year ago finds no name')
  const figures = `${weeks} weeks: ${people.wishes.length} names, ${renewed} renewals, ${changes} changes of who signs`
  const before = people.wishes.length
  const judged = (await people.judge()).length
  return { figures, faults: judged ? [...faults, `${judged} of ${before} names moved`] : faults }
}

/**
 * Operators replace their relays one by one, until none of the first is left. At each turn of a week another relay is away, and now and
 * then one comes back with a disk of some weeks ago. Names are claimed right at the turns; somebody looks in every second week.
 */
export async function playReplaced(seed: number, relays: number): Promise<Played> {
  const town = await Town.found(seed, 2 * relays, Array.from({ length: relays }, (_, i) => i), relays)
  const { chance, clock } = town
  const people = new People(town)
  const visitor = await town.newEyes()
  const faults: string[] = []
  let older: { house: House; putBack(): void } | undefined
  await town.pass(100)
  for (let week = 1; week <= relays; week++) {
    const [gone, newcomer] = [town.houses[week - 1]!, town.houses[relays + week - 1]!]
    await town.open(newcomer)
    town.file = [...town.file.filter((house) => house !== gone), newcomer]
    await town.pass(20)
    // Whoever has said already what the old files say may speak again a day later.
    for (const ms of [DAY_MS, TOLD_S * 1000]) {
      town.freeze(clock.now + ms)
      await town.pass(100)
    }
    const turn = Math.ceil(clock.now / (7 * DAY_MS)) * 7 * DAY_MS
    await town.sleep(turn - chance.between(60_000, 120_000))
    const away = chance.pick(town.file.filter((house) => house !== newcomer))
    town.kill(away)
    await town.pass((turn - clock.now) / 1000 + chance.between(-40, 20))
    await people.want(chance.bytes(32))
    // Some operators wait for nothing.
    if (chance.oneIn(2)) clock.after(Math.max(0, turn - clock.now), () => town.kill(gone))
    for (let i = 0; i < 200 && people.wishes.some((wish) => !wish.at); i++) {
      await town.pass(LOOK_S)
      await people.look()
    }
    town.kill(gone)
    if (older && chance.oneIn(2) && town.file.includes(older.house)) {
      town.kill(older.house)
      older.putBack()
      if (older.house !== away) await town.open(older.house)
      older = undefined
    }
    older ??= { house: away, putBack: away.disk.copy() }
    await town.open(away)
    await town.pass(150)
    await people.catchUp()
    if (town.eyes.signers.join() !== town.file.map(({ key }) => key).sort().join()) faults.push(`week ${week}: others sign than the files say`)
    if (week % 2) continue
    await town.answered(visitor.catchUp(chance.pick(town.awake).registry!))
    if (clock.now / 1000 - visitor.pin.time > FRESH_S) faults.push(`week ${week}: who looks in now and then finds no new block`)
  }
  const figures = `all ${relays} relays replaced, one a week: ${people.wishes.length} names`
  return { figures, faults: [...faults, ...await people.judge()] }
}

/** Seven operators, and one of them has as many relays as the others together. */
const OPERATORS = [0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6]

/**
 * Some operators plot. As receivers they keep claims to themselves, as leaders they leave them out; they open shares before their
 * time, copy seals, watch what is asked for, and claim at once whatever they can read.
 */
export async function playThieves(seed: number, names: number, thieves = 3, asksOpenly = false): Promise<Played> {
  const town = await Town.found(seed, OPERATORS.length, OPERATORS)
  const isThief = (house: House): boolean => OPERATORS[house.index]! < thieves
  const people = new People(town, (house) => !isThief(house))
  const plot = town.eyes.plotOf(town.houses.filter(isThief).map(({ keys }) => keys))
  const stolen = new Set<string>()
  let copies = 0
  const bring = (thing: Uint8Array) => {
    plot.own(town.frameIn(thing))
    for (const { registry } of town.awake) void registry!.answers.take(thing, NO_HOLD).catch(() => {})
  }
  const steal = (index: Uint8Array): void => {
    if (stolen.has(hex(index))) return
    stolen.add(hex(index))
    bring(town.eyes.claim(index).thing)
  }
  town.carries = (from, to, word) => {
    if (isThief(to)) for (const index of plot.hear(word)) steal(index)
    return !(isThief(from) || isThief(to)) || !plot.isForeign(word)
  }
  await town.pass(70)
  for (let i = 0; i < names; i++) {
    const index = town.chance.bytes(32)
    plot.guess(index)
    const asked = plot.recognise(town.eyes.question(index, asksOpenly))
    if (asked) steal(asked)
    await town.pass(town.chance.between(2, 10))
    const wish = await people.want(index)
    for (const read of plot.see(town.frameIn(wish.thing))) steal(read)
    bring(town.eyes.copy(wish).thing)
    copies++
    await people.look()
  }
  for (let i = 0; i < 400 && people.wishes.some((wish) => !wish.at); i++) {
    await town.pass(LOOK_S)
    await people.look()
  }
  const lost = people.wishes.filter(({ isOwn }) => isOwn === false).length
  const figures = `${thieves} of 7 operators plot${asksOpenly ? ', and people ask openly' : ''}: ${names} names, ${copies} copies, ${stolen.size} read and claimed too; ${lost} stolen; ${timesOf(people.wishes)}`
  return { figures, faults: lost ? [`${lost} names stolen`] : await people.judge() }
}

/** As long as they have to be to show something. */
export const PLAYS: Record<string, (seed: number) => Promise<Played>> = {
  names: (seed) => playNames(seed, 100, 10, 10_000, 100),
  few: (seed) => playNames(seed, 7, 2, 200, 10),
  races: (seed) => playRaces(seed, 7, 1000),
  thieves: (seed) => playThieves(seed, 300),
  cuts: (seed) => playCuts(seed, 7, 200),
  replaced: (seed) => playReplaced(seed, 7),
  year: (seed) => playWeeks(seed, 7, 60),
}

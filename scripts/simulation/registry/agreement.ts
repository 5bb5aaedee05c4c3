/**
 * Turns of the table with everything against them: liars in concert, words that are late, lost or doubled, a network in parts,
 * dead relays, lost stores, clocks that differ, weeks of sleep. The quiet time between is skipped.
 */
import type { Row } from '../../../src/wire/names/index.ts'
import { Chance } from '../clock.ts'
import { claimOf } from './claims.ts'
import { Judge } from './judge.ts'
import { FAIR, Network, WEEK_S, type PlayedRelay } from './network.ts'

export interface Setup {
  signers: number
  /** Of all signers; less than a third unless it is said. */
  liars?: number
  turns?: number
}

export interface Result {
  faults: string[]
  told: readonly string[]
  /** Seconds from the end of each trouble to the first new final line. */
  healed: number[]
  /** Seconds from a line to its final block, where nothing was wrong. */
  lines: number[]
  claims: number
}

const TROUBLE_S = 200
const PATIENCE_S = 900

/** The table changes with the weeks: one relay is missing in each, another one every time. */
const changing = (rows: readonly Row[], week: number): readonly Row[] => (rows.length < 7 ? rows : rows.filter((_, i) => i !== week % rows.length))

export async function playAgreement(seed: number, { signers, liars, turns = 6 }: Setup): Promise<Result> {
  const chance = new Chance(seed)
  const network = new Network(chance, signers, chance.oneIn(2) ? changing : undefined)
  const judge = new Judge(network)
  const { relays } = network
  const most = Math.ceil((signers - (network.tableOf(0).length < signers ? 1 : 0)) / 3) - 1
  for (const relay of shuffled(relays, chance).slice(0, liars ?? chance.whole(most + 1))) network.liars.add(relay)
  const honest = relays.filter((relay) => !network.liars.has(relay))
  for (const relay of relays) {
    relay.skew = chance.between(-2, 2)
    if (network.liars.has(relay)) relay.lie()
    else relay.start()
  }
  const claims = { next: 1 }
  const healed: number[] = []
  const lines: number[] = []
  await network.pass(60)
  let week = Math.floor(network.now / WEEK_S)
  for (let turn = 0; turn < turns; turn++) {
    week += turn === 2 ? 3 : 1
    network.sleepUntil(week * WEEK_S - chance.between(20, TROUBLE_S))
    await trouble(network, honest, most - network.liars.size, claims)
    const end = network.now
    const isNew = () => judge.lines.some(({ at }) => at > end)
    while (!isNew() && network.now < end + PATIENCE_S) await network.pass(1)
    healed.push(isNew() ? network.now - end : Infinity)
    await network.pass(120)
    lines.push(...judge.lines.filter(({ at }) => at > network.now - 90).map(({ after }) => after))
  }
  judge.close()
  const stuck = healed.some((seconds) => seconds === Infinity) ? ['no new line after the trouble'] : []
  return { faults: [...judge.faults, ...network.troubles.map(String).filter((trouble) => !trouble.includes('silent')), ...stuck], told: network.told, healed, lines, claims: judge.claims }
}

/** `spare`: how many may forget or be dead for long beside the liars. */
async function trouble(network: Network, honest: readonly PlayedRelay[], spare: number, claims: { next: number }): Promise<void> {
  const { chance } = network
  const end = network.now + TROUBLE_S
  const mayForget = new Set(shuffled(honest, chance).slice(0, Math.max(0, spare)))
  // A split that lasts lets each half go its own way, if anything does.
  const halves = network.relays.map(() => 0)
  shuffled(honest, chance).forEach(({ index }, i) => (halves[index] = i % 2))
  const isSteady = chance.oneIn(3)
  if (isSteady) {
    network.weather = { ...FAIR, parts: halves }
    for (const liar of network.liars) liar.lie()
  }
  while (network.now < end) {
    network.weather = isSteady ? { ...FAIR, parts: halves } : {
      loss: chance.pick([0, 0.05, 0.3]), delay: [5, chance.pick([150, 2000, 20_000])],
      parts: chance.oneIn(3) ? network.relays.map(() => chance.whole(2)) : [],
    }
    if (!isSteady && chance.oneIn(6)) for (const relay of honest) relay.kill()
    const victim = chance.pick(honest)
    if (victim.isUp && chance.oneIn(isSteady ? 10 : 2)) victim.kill()
    if (!victim.isUp && mayForget.has(victim) && chance.oneIn(2)) victim.loseStore()
    for (let i = 0; i < 4; i++) {
      const [relay] = honest.filter(({ isUp }) => isUp)
      relay?.runs[0]?.agreement.give(claimOf(claims.next++))
      await network.pass(chance.between(1, 8))
    }
    for (const relay of honest) if (!relay.isUp && chance.oneIn(2)) relay.start()
  }
  for (const relay of honest) if (!relay.isUp) relay.start()
  network.weather = FAIR
}

function shuffled<T>(list: readonly T[], chance: Chance): T[] {
  return list.map((one) => [chance.next(), one] as const).sort(([a], [b]) => a - b).map(([, one]) => one)
}

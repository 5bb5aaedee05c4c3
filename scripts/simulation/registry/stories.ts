/** Short stories of names, for `npm run simulate`: a seed chooses what happens, and to how many relays. */
import { coreInit } from '../../../src/core/index.ts'
import { Chance } from '../clock.ts'
import { playAgreement } from './agreement.ts'
import { playCuts, playNames, playRaces, playThieves, playWeeks } from './plays.ts'

type Story = (seed: number, relays: number) => Promise<{ faults: string[] }>
const STORIES: readonly Story[] = [
  (seed, relays) => playAgreement(seed, { signers: relays }),
  (seed, relays) => playNames(seed, relays, Math.ceil(relays / 3) - 1, 10, 12),
  (seed, relays) => playRaces(seed, relays, 5),
  (seed, relays) => playCuts(seed, relays, 4),
  (seed, relays) => playWeeks(seed, relays, 3),
  (seed) => playThieves(seed, 3),
]

export async function playNamesStory(seed: number): Promise<string[]> {
  await coreInit()
  const chance = new Chance(seed)
  return (await chance.pick(STORIES)(seed, 4 + chance.whole(4))).faults
}

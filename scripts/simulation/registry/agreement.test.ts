import { beforeAll, expect, test } from 'vitest'
import { coreInit } from '../../../src/core/index.ts'
import { Chance } from '../clock.ts'
import { playAgreement } from './agreement.ts'
import { Network } from './network.ts'

beforeAll(() => coreInit())

test.each([4, 7, 10])('%i relays keep one truth through six turns, whatever happens to them', async (signers) => {
  for (let seed = 0; seed < 3; seed++) expect((await playAgreement(seed, { signers })).faults, `seed ${seed}`).toEqual([])
})

test('two truths are seen where more than half of the relays lie', async () => {
  const faults: string[] = []
  for (let seed = 0; seed < 12 && !faults.length; seed++) {
    const played = await playAgreement(seed, { signers: 7, liars: 4, turns: 2 })
    faults.push(...played.faults.filter((fault) => fault.startsWith('two')))
  }
  expect(faults.length).toBeGreaterThan(0)
})

test('a relay whose clock is wrong says so, and holds up nobody', async () => {
  const network = new Network(new Chance(1), 7)
  network.relays.forEach((relay, i) => (relay.skew = [0, 40, -20][i] ?? 0))
  for (const relay of network.relays) relay.start()
  let lines = 0
  network.onFinal = (relay, block) => (lines += relay.index === 6 && block.header.flags & 1 ? 1 : 0)
  await network.pass(900)
  expect(lines).toBeGreaterThan(15)
  expect(network.told.filter((line) => line.includes('clock')).map((line) => line.replace(/^\S+ /, '').slice(0, 50))).toEqual([
    expect.stringMatching(/relay [12]: the clock of this machine is/), expect.stringMatching(/relay [12]: the clock of this machine is/),
  ])
})

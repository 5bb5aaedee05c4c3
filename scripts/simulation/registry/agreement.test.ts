import { beforeAll, expect, test } from 'vitest'
import { coreInit } from '../../../src/core/index.ts'
import { playAgreement } from './agreement.ts'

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

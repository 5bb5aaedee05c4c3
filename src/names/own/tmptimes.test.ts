import { expect, test, vi } from 'vitest'
import { connectNames, startNames } from '../../../scripts/simulation/names.ts'
import { freshClient, friend } from '../../contacts/people.fixture.ts'
import { state } from '../../state/state.ts'
import { nsIdb } from '../../store/index.ts'
import { lookAtJobs } from '../../vault/index.ts'
import { beginOwn } from './index.ts'
import { pageWork } from './registry.fixture.ts'
vi.mock('../../vault/index.ts', async (real) => ({ ...(await real<object>()), save() {} }))
test('times', async () => {
  const network = await startNames(7, 1)
  freshClient()
  state.fileKey = new Uint8Array(32)
  state.nsVault = {}
  const anna = await connectNames(network, [0, 1, 2])
  const address = friend().card()
  const own = beginOwn({ road: anna.registry.road, chain: anna.registry, work: pageWork(100), moved() {} }, { saveAhead: async () => true, address: () => address, store: nsIdb })
  const beat = setInterval(lookAtJobs, 250)
  await new Promise((r) => setTimeout(r, 40_000))
  const begun = new Map<string, number>()
  const times: number[] = []
  const seen = new Map<string, string>()
  for (let i = 0; i < 16; i++) {
    const label = `measured-${i}`
    begun.set(label, Date.now())
    void own.nsRegister({ label, reach: 'addr' })
    await new Promise((r) => setTimeout(r, 7_000))
  }
  const end = Date.now() + 240_000
  while (Date.now() < end && times.length < 16) {
    for (const { label, state: is } of own.names()) {
      if (is === 'lease' && !seen.has(label)) { seen.set(label, is); times.push(Math.round((Date.now() - begun.get(label)!) / 1000)) }
    }
    await new Promise((r) => setTimeout(r, 200))
  }
  console.log('TIMES', JSON.stringify(times.sort((a, b) => a - b)))
  clearInterval(beat)
  own.wipe()
  anna.registry.close()
  await network.stop()
  expect(times.length).toBeGreaterThan(0)
}, 600_000)

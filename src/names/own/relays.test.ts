import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { connectNames, startNames, type Client } from '../../../scripts/simulation/names.ts'
import type { Network } from '../../../relay/names/network.fixture.ts'
import { friend } from '../../contacts/people.fixture.ts'
import { lookAtJobs } from '../../vault/index.ts'
import type { Own } from '../types.ts'
import { beginOwn } from './index.ts'
import { pageWork } from './registry.fixture.ts'

vi.mock('../../vault/index.ts', async (real) => ({ ...(await real<object>()), save() {} }))

const SPEED = 20
let network: Network
let anna: Client
let own: Own
let address: string
let beat: ReturnType<typeof setInterval>
beforeAll(async () => {
  network = await startNames(7, SPEED)
  anna = await connectNames(network, [0, 1, 2])
  address = friend().card()
  own = beginOwn({ road: anna.registry.road, chain: anna.registry, work: pageWork(100), moved() {} }, { saveAhead: async () => true, address: () => address })
  beat = setInterval(lookAtJobs, 50)
})
afterAll(async () => {
  clearInterval(beat)
  own.wipe()
  anna.registry.close()
  await network.stop()
})

test('a name is claimed at real relays, and whoever types it finds the person', async () => {
  expect(await own.nsRegister({ label: 'annabel', reach: 'addr' })).toEqual({ ok: true })
  await expect.poll(() => own.names()[0]?.state, { timeout: 50_000, interval: 100 }).toBe('lease')
  expect(await anna.found.resolve('@Annabel')).toMatchObject({ kind: 'addr', addr: address })
})

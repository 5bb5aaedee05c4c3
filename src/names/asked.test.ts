import { afterAll, beforeAll, expect, test } from 'vitest'
import { claimOf, NamesCaller, type Network } from '../../relay/names/network.fixture.ts'
import { connectNames, startNames, type Client } from '../../scripts/simulation/names.ts'

const SPEED = 20
let network: Network
let boris: Client
beforeAll(async () => {
  network = await startNames(7, SPEED)
  boris = await connectNames(network, [0, 1, 2])
})
afterAll(async () => {
  boris.registry.close()
  await network.stop()
})

test('a free name is free, and then it leads to its owner', async () => {
  expect(await boris.found.available('annabel')).toBe('free')
  const relay = await NamesCaller.connect(network, 1)
  await expect.poll(async () => (await relay.head(), relay.trust.pin.height), { timeout: 10_000 }).toBeGreaterThan(0)
  await relay.push(4, claimOf('@annabel', relay, network.now()).thing)
  relay.close()
  await expect.poll(() => boris.found.available('annabel'), { timeout: 20_000, interval: 300 }).toBe('taken')
  expect((await boris.found.resolve('@Annabel')).kind).not.toBe('not_found')
  expect(boris.registry.network).toBe('ready')
})

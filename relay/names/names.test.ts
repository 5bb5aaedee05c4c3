/*
 * Takes one name through a network of four relays: Anna pushes it to relay 2 by way of relay 1,
 * and Boris looks it up at relay 1 by way of relay 3.
 */
import { afterEach, expect, test } from 'vitest'
import { sleep, waits } from '../../src/base/time.ts'
import { claimOf, NamesCaller, startNetwork, type Network } from './network.fixture.ts'

const SPEED = 20
let network: Network
const callers: NamesCaller[] = []
const call = async (entry: number) => {
  const caller = await NamesCaller.connect(network, entry)
  callers.push(caller)
  return caller
}
afterEach(async () => {
  for (const caller of callers.splice(0)) caller.close()
  await network.stop()
  waits.scale = 1
})

test('one takes a name, and another finds it at another relay', async () => {
  waits.scale = 1 / SPEED
  network = await startNetwork(4, SPEED)
  const anna = await call(1)
  await expect.poll(async () => (await anna.head(), anna.trust.pin.height), { timeout: 10_000 }).toBeGreaterThan(0)
  const claim = claimOf('@annabel', anna, network.now())
  const receipt = await anna.push(2, claim.thing)
  expect((receipt as Uint8Array).length).toBe(133)
  const boris = await call(3)
  const state = async () => (await boris.lookup(1, claim.name)).state?.ownerKeyHash
  // A name without a state yet gives `undefined` and is asked for again. A refusal throws out of
  // `lookup` and fails the test, since nothing catches it here.
  while (!(await state())) await sleep(100)
  expect(await state()).toEqual(claim.owner.hash)
}, 30_000)

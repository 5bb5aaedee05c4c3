import { beforeEach, expect, test, vi } from 'vitest'
import { clearRun } from '../../state/run.ts'
import { clearState, state } from '../../state/state.ts'
import type { Contact } from '../../state/types.ts'
import { memory } from '../memory.ts'
import { plugNeighbours } from '../ports.ts'
import type { sealBatch } from './frames.ts'
import { broadcastPresence, presenceInfo } from './presence.ts'

vi.mock('../../net/index.ts', async (load) => ({ ...(await load<object>()), anyReady: () => true }))
vi.mock('../session/peer-keys.ts', async (load) => ({ ...(await load<object>()), pqStale: () => false }))
vi.mock('./frames.ts', async (load) => ({
  ...(await load<object>()),
  async flushAllFrames() {},
  sealBatch: (async (_tag, peers, seal) => {
    for (const key of peers) seal(key, (_payload, { pr } = {}) => !!(state.outFrames[key] ??= []).push({ ...(pr && { pr: 1 }) }))
    return { saved: true, busy: [] }
  }) satisfies typeof sealBatch,
}))

const ANNA = 'a'.repeat(64)
let anna: Contact
beforeEach(() => {
  clearState()
  clearRun()
  anna = { name: 'Anna', dh: new Uint8Array(32), lastSeen: Date.now(), unread: 0, messages: [], presence: 'online' }
  state.contacts[ANNA] = anna
  state.sessions[ANNA] = Uint8Array.of(1)
  state.outFrames[ANNA] = [{ pr: 1 }]
})

test.each([
  ['only waits for its turn', false],
  ['was refused each time', true],
])('a beacon that %s says this of the line', async (_case, refused) => {
  for (let sweep = 0; sweep < 5; sweep++) {
    if (refused) memory.beaconRefused.add(ANNA)
    await broadcastPresence(true)
  }
  expect(presenceInfo(anna, ANNA).label.includes('⚠')).toBe(refused)
})

test('what a sweep says beside the beacon waits with it once the person is invisible', async () => {
  plugNeighbours({ bell: () => ({ frame: Uint8Array.of(1), sealed() {} }) })
  delete state.outFrames[ANNA]
  await broadcastPresence(true)
  expect(state.outFrames[ANNA]).toEqual([{ pr: 1 }, { pr: 1 }])
})

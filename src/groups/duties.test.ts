import { beforeEach, expect, test, vi } from 'vitest'
import { sleep } from '../base/time.ts'
import { state } from '../state/state.ts'
import type { GroupRecord } from '../state/types.ts'
import { flushGroups, oweChain } from './duties.ts'
import { OP_ADD } from './layout.ts'
import { adding, freshGroup, say, signer, type Signer } from './people.fixture.ts'

const relays = vi.hoisted(() => ({ asked: 0 }))
vi.mock('../vault/index.ts', async (real) => ({ ...(await real<object>()), amSecondary: () => false, save() {}, saveAhead: async () => true }))
vi.mock('../net/index.ts', async (real) => ({
  ...(await real<object>()),
  anyReady: () => true,
  /** All of them say that they are busy. */
  async fetchBundleAny() {
    relays.asked++
    await sleep(1)
    return { bundle: null, reached: false }
  },
}))

let g: GroupRecord
let bert: Signer
beforeEach(async () => {
  g = (await freshGroup()).g
  g.myRole = 'creator'
  bert = signer()
  say(g, OP_ADD, adding(bert.key))
  const q = { id: '0'.repeat(32), token: '1'.repeat(32), pow: false }
  state.contacts[bert.key] = { sign: bert.sign, dh: null, name: 'Bert', lastSeen: 0, unread: 0, messages: [], q }
})

test('relays that refuse to tell the way to a member are asked once in a pass, and not without end', async () => {
  oweChain(g, [bert.key])
  await flushGroups()
  await sleep(50)
  expect(relays.asked).toBe(1)
  await flushGroups()
  expect(relays.asked).toBe(2)
})

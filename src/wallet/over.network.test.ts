// @module-tag long
/** Relays that lost their signers begin anew, and accounts know nothing of it. */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newestBlock } from '../../relay/names/older.ts'
import { connectNames, startNames } from '../../scripts/simulation/names.ts'
import { gConcat } from '../base/bytes.ts'
import { TRIAL_WORK, V, writeGenesis, type Founding } from '../registry/index.ts'
import { encode } from '../wire/index.ts'
import { n64 } from '../wire/names/index.ts'
import { Account } from './account/account.ts'
import { Copy } from './account/copy.ts'
import { logsOf } from './account/ledger.fixture.ts'
import { Keys } from './account/notes.ts'
import { follow, newestPoint } from './sync.ts'
import type { LogsKeeper } from './logs.ts'

const [home, master] = [9, 3].map((byte) => new Uint8Array(32).fill(byte)) as [Uint8Array, Uint8Array]
const keeper = (copy: Copy): LogsKeeper => ({
  ...logsOf(copy), checked: async () => copy.checked, next: async (...a) => copy.next(...a), take: async (...a) => copy.take(...a),
  check: async (...a) => copy.check(...a), rollback: async () => copy.rollback(), end() {},
})

test('seven relays that start over twice keep all money, and an account finds it with the keys that it had', { timeout: 400_000 }, async () => {
  const network = await startNames(7, 6)
  const begin = async (more: Partial<Founding>): Promise<void> => {
    const genesis = writeGenesis({
      ...more, home, now: network.now(), work: TRIAL_WORK, gridS: 60,
      stations: network.keys.map(({ publicKey, vote }, i) =>
        ({ key: publicKey, voteKey: vote.publicKey, operator: `operator ${i}`, host: `r${i}.localhost`, port: 9000 + i, keepMailDays: 30 })),
    })
    await Promise.all(network.relays.map((relay) => relay.names(genesis)))
    network.genesis = genesis
    const { registry } = await connectNames(network, [0, 1, 2])
    const account = new Account({ chain: registry.trust.chain, home: registry.money.home!, prices: registry.money, grants: [] }, master.slice())
    const logs = keeper(new Copy())
    try {
      await expect.poll(async () => {
        const point = await newestPoint({ road: registry.road, chain: registry }, network.now()).catch(() => undefined)
        // A line of its own, which its signers agreed on.
        if (!point?.height || (await follow({ road: registry.road, chain: registry }, logs, point))) return ''
        await account.scan(logs, point, point.slot)
        return account.balance().total
      }, { interval: 1000 }).toBe('100,00')
    } finally {
      registry.close()
    }
  }
  const older = async (): Promise<Uint8Array> => {
    await network.relays[0]!.stop()
    const block = await newestBlock(join(network.folders[0]!, 'names'))
    await network.restart(0)
    return block
  }
  try {
    const { address } = new Keys(master.slice(), home).address('refund', 0)
    await begin({ grants: [gConcat(encode(n64, 1), encode(n64, 100 * V), address)] })
    await begin({ older: await older() })
    await begin({ older: await older() })
  } finally {
    await network.stop()
  }
})

import { expect, test } from 'vitest'
import { bytesEq } from '../../src/base/bytes.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { readGenesis } from '../../src/registry/index.ts'
import { encode } from '../../src/wire/index.ts'
import { keysFrom } from '../keys.ts'
import { Chain } from './chain.fixture.ts'
import { tail, tailPart } from './messages.ts'
import { Signer, type SignerHouse } from './signer.ts'

test('a relay that comes back is not held up by one that tells what it knows a little at a time', async () => {
  await coreInit()
  const { block } = readGenesis(new Chain('').genesis)
  const [liar, honest] = [randomBytes(32), randomBytes(32)]
  const part = encode(tailPart, { kind: 'Block', block: { header: block, entries: [] } })
  const drip = encode(tail, { parts: [part], yours: undefined, top: 9, more: true })
  let clock = 0
  let asked = 0
  const isHeard = new Promise<boolean>((resolve) => {
    const signer = new Signer({
      genesis: block, gridS: 300, keys: keysFrom(randomBytes(32)), clock: () => clock, chance: () => 0.5, others: () => [liar, honest],
      outcome: { written: { shown: { id: randomBytes(32), number: 5 }, line: { id: randomBytes(32), header: block } } },
      store: { async *entries() {}, get: () => undefined, commit: async () => {} },
      peers: {
        isLinked: () => true,
        async ask(to: Uint8Array) {
          clock += 8000
          if (bytesEq(to, liar) && ++asked < 1000) return drip
          signer.stop()
          resolve(bytesEq(to, honest))
          return undefined
        },
      },
    } as unknown as SignerHouse)
    void signer.start()
  })
  expect(await isHeard).toBe(true)
})

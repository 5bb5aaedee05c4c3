import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { coreInit, ed25519Public, randomBytes, x25519Public } from '../../src/core/index.ts'
import { bookRowOf } from '../../src/registry/index.ts'
import { encode } from '../../src/wire/index.ts'
import { bookRow, ENTRY, readBody, readEntry } from '../../src/wire/names/index.ts'
import { Chain, START } from './chain.fixture.ts'
import { about } from './messages.ts'
import { Wishes, type WishesHouse } from './wishes.ts'

test('a relay says its word also where another one answers nonsense', async () => {
  await coreInit()
  const folder = await mkdtemp(join(tmpdir(), 'zelna-wishes-'))
  const chain = await new Chain(folder).open()
  const [own, ...others] = chain.secrets.map((secret) => ({ publicKey: x25519Public(secret), vote: { secret, publicKey: ed25519Public(secret) } }))
  const place = (key: Uint8Array, reward?: Uint8Array) => bookRowOf({ key, host: 'localhost', port: 9, keepMailDays: 30, ...(reward && { reward }) })
  // No number of the field that money counts in.
  const noAddress = encode(about, { voteKey: others[1]!.vote.publicKey, place: encode(bookRow, place(others[1]!.publicKey, new Uint8Array(32).fill(255))) })
  const answers = [randomBytes(40), noAddress]
  const given: Uint8Array[] = []
  const wishes = new Wishes({
    state: chain.state, keys: own, order: { give: (entry: Uint8Array) => given.push(entry) }, now: () => START + 60, chance: () => 0,
    members: () => others.map(({ publicKey: key }) => ({ key })), place: () => place(own!.publicKey),
    peers: { isLinked: () => true, ask: async (key: Uint8Array) => answers[others.findIndex(({ publicKey }) => publicKey === key)] },
  } as unknown as WishesHouse)
  await wishes.tick()
  expect(given.map((entry) => readBody(ENTRY.roll, readEntry(entry).body).changes)).toEqual([[]])
  await chain.close()
  await rm(folder, { recursive: true })
})

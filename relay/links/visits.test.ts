import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { waits } from '../../src/base/time.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { Client } from '../client.ts'
import { keysFrom } from '../keys.ts'
import { Store } from '../store.ts'
import { Followers } from './followers.ts'
import type { Link } from './link.ts'
import { OUTBOXES, readReply, writeMessage, type Message } from './messages.ts'
import { linkProof, Visits, type VisitHouse } from './visits.ts'

test('a relay that lost its disk too often for now gets everything later, although it does not call anew', async () => {
  await coreInit()
  const folder = await mkdtemp(join(tmpdir(), 'zelna-visits-'))
  const store = await Store.open(folder)
  const endings: (() => void)[] = []
  waits.scale = 0.0005
  try {
    const [own, other] = [keysFrom(randomBytes(32)), keysFrom(randomBytes(32))]
    const link = { name: 'ab'.repeat(8), key: other.publicKey, isUp: true } as Link
    const filled: string[] = []
    const outbox = (name: string) => ({ followers: { forget: () => {} }, owners: { forget: () => {} }, fill: async () => void filled.push(name) })
    let asked = 0
    const visits = new Visits({
      setting: { accounts: store, mail: store, feeds: store, names: store }, keys: own, journal: { count: () => {}, trouble: () => {} }, goods: {}, linkTo: () => link,
      outboxes: Object.fromEntries(['mail', 'files', 'feeds', 'accounts', 'names'].map((name) => [name, outbox(name)])),
      shares: { ofRelay: () => ({ takes: () => ++asked > 1 }) }, conduits: { lost: () => {} },
    } as unknown as VisitHouse)
    const client = { pays: () => true, becomeRelay: () => {}, onEnd: (done: () => void) => endings.push(done) } as unknown as Client
    const say = async (message: Message) => {
      const answer = await visits.handlers.Link.answer({ kind: 'Link', body: writeMessage(message) }, client, 1)
      return readReply((answer as { body: Uint8Array }).body)
    }
    const { nonce } = (await say({ kind: 'Hello', key: other.publicKey })) as { nonce: Uint8Array }
    await say({ kind: 'Prove', proof: linkProof(other.secret, own.publicKey, other.publicKey, nonce), stores: [randomBytes(16)], names: undefined })
    await expect.poll(() => filled).toEqual(['mail'])
  } finally {
    for (const end of endings) end()
    waits.scale = 1
    await store.close()
    await rm(folder, { recursive: true })
  }
})

test('a relay that names boxes without end is answered at once, and shown what lies there at its own pace; another line takes the place of its oldest', async () => {
  await coreInit()
  const [own, other] = [keysFrom(randomBytes(32)), keysFrom(randomBytes(32))]
  const link = { name: 'ab'.repeat(8), key: other.publicKey, isUp: true } as Link
  let shown = 0
  const share = { takes: () => true }
  /** Like a box in which something lies: each costs a moment. */
  const show = async () => {
    shown++
    for (const end = performance.now() + 0.02; performance.now() < end;);
  }
  const mail = { followers: new Followers(), owners: new Followers(), show }
  const visits = new Visits({
    keys: own, goods: {}, linkTo: () => link, shares: { ofRelay: () => share }, conduits: { lost: () => {} }, journal: { trouble: () => {} },
    outboxes: Object.fromEntries(OUTBOXES.map((name) => [name, mail])),
  } as unknown as VisitHouse)
  const call = async () => {
    const client = new Client(Date.now, share, 1)
    client.end = () => client.ended()
    const say = async (message: Message) => {
      const answer = await visits.handlers.Link.answer({ kind: 'Link', body: writeMessage(message) }, client, 1)
      return readReply((answer as { body: Uint8Array }).body)
    }
    const { nonce } = (await say({ kind: 'Hello', key: other.publicKey })) as { nonce: Uint8Array }
    await say({ kind: 'Prove', proof: linkProof(other.secret, own.publicKey, other.publicKey, nonce), stores: [] })
    return { client, say }
  }
  const { client, say } = await call()
  const boxes = Array.from({ length: 4000 }, () => randomBytes(16))
  expect(await say({ kind: 'Follow', outbox: 0, boxes })).toMatchObject({ kind: 'Done' })
  expect(shown).toBeLessThan(1000)
  await expect.poll(() => shown).toBe(4000)
  let isOver = false
  client.onEnd(() => { isOver = true })
  const others = [await call(), await call(), await call()]
  expect(isOver).toBe(false)
  others.push(await call())
  expect([isOver, visits.linesOf(link)]).toEqual([true, 4])
  for (const one of others) one.client.ended()
})

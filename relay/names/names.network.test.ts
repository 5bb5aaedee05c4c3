/*
 * Drives five relays on a fast clock through callers, each of which enters the network at one
 * relay. What is pushed to one relay has to reach the others, so the tests poll until an answer is
 * there. A claim is made against the block that the caller's trust has pinned, so `linked` comes
 * before `claimOf`. Callers are collected as they connect, and closed before the network stops.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { sleep, waits } from '../../src/base/time.ts'
import { account_address, account_new, intro_sign, randomBytes } from '../../src/core/index.ts'
import { grind } from '../../src/core/binding.ts'
import {
  checkRecord, openPayload, openRequest, requestKeys, requestToSign, rowId, sealDrain, sealRequest, T0, type Proven,
} from '../../src/registry/index.ts'
import { dayOf, decode, decodeResponse, encodeRequest, type RequestOf } from '../../src/wire/index.ts'
import { drainAnswer, query } from '../../src/wire/names/index.ts'
import { Caller, dial, TestMailbox } from '../caller.ts'
import { claimOf, NamesCaller, startNetwork, type Network, type TestClaim } from './network.fixture.ts'

// On a busy machine relays of so fast a clock often miss their step.
vi.setConfig({ testTimeout: 90_000 })

/** Their clock runs so much faster than ours. */
const SPEED = 20
let network: Network
const callers: NamesCaller[] = []
const call = async (entry: number) => {
  const caller = await NamesCaller.connect(network, entry)
  callers.push(caller)
  return caller
}
/** Until the answer is there. */
async function until<T>(ask: () => Promise<T | undefined>): Promise<T> {
  // There is no limit here: if the answer never comes, the test's own timeout ends the wait. Only
  // `undefined` means asking again.
  for (;;) {
    const answer = await ask()
    if (answer !== undefined) return answer
    await sleep(50)
  }
}
/**
 * Height 0 is the first block, which `||` turns into `undefined`, so this waits for height 1 or
 * more.
 */
const linked = (caller: NamesCaller) => until(async () => (await caller.head(), caller.trust.pin.height || undefined))
const found = (caller: NamesCaller, relay: number, { name }: TestClaim): Promise<Proven> => until(async () => {
  // A relay that has just started has another key.
  const proven = await caller.lookup(relay, name).catch(() => undefined)
  return proven?.state && proven.records.length ? proven : undefined
})

beforeEach(async () => {
  // Set before the relays start. The scale is shared state that outlives a test, so `afterEach`
  // puts it back to 1.
  waits.scale = 1 / SPEED
  network = await startNetwork(5, SPEED)
})
afterEach(async () => {
  for (const caller of callers.splice(0)) caller.close()
  await network.stop()
  waits.scale = 1
})

test('one takes a name, and the first who finds it also finds its person, whichever relay answers', async () => {
  const anna = await call(1)
  await linked(anna)
  const claim = claimOf('@annabel', anna, network.now())
  // A refusal is a number or two bytes, so the length tells a receipt from it.
  expect(await anna.push(2, claim.thing)).toHaveLength(133)
  const boris = await call(3)
  // Relay 3 is left out, being Boris's own entry. Relay 2 took the claim; the others must have
  // learnt of it.
  for (const relay of [0, 1, 2, 4]) {
    const { state, records } = await found(boris, relay, claim)
    expect(state!.ownerKeyHash).toEqual(claim.owner.hash)
    const record = checkRecord(records[0]!, claim.name.index, state!)!
    expect(openPayload(record, claim.name.recordKey)).toMatchObject({ profile: { about: '@annabel' } })
  }
})

test('a stranger lays a request for a name’s owner, who reads it at another relay, once', async () => {
  const boris = await call(1)
  await linked(boris)
  const keys = requestKeys(randomBytes(32), { bits: 0, notAfter: T0 + 1e8 })
  const account = account_new()
  const signed = requestToSign(keys.cap, account_address(account), 'It is me, Boris', network.now())
  const sealed = sealRequest(keys.cap, signed, intro_sign(account, signed), network.now())
  const request = sealed.finish(grind(sealed.work, sealed.bits, 0, 2 ** 26))
  // `push` encodes a query itself, so the finished bytes are decoded back into one.
  await boris.push(2, decode(query, request) as never)
  const anna = await call(2)
  // The row id of the asked relay is sealed in, so each relay needs a question of its own.
  const drain = async (relay: number, done: Uint8Array[] = []) => {
    const asked = sealDrain(keys, rowId({ key: network.keys[relay]!.publicKey }), network.now(), 0, done)
    return decode(drainAnswer, (await anna.call(relay, asked)) as Uint8Array).requests.map(({ request }) => openRequest(keys, request.slice(), network.now())!)
  }
  for (const relay of [0, 1, 3, 4]) {
    const [got] = await until(async () => {
      const all = await drain(relay)
      return all.length ? all : undefined
    })
    expect(got!.text).toBe('It is me, Boris')
    // Only relay 4 is told that the request is done, yet the loop below waits until all four hand
    // out nothing.
    if (relay === 4) await drain(4, [got!.id])
  }
  for (const relay of [0, 1, 3, 4]) await until(async () => ((await drain(relay)).length ? undefined : true))
})

test('old mail is fetched through a relay that does not see whose it is', async () => {
  const caller = await call(1)
  await linked(caller)
  const box = new TestMailbox()
  const key = network.keys[2]!.publicKey
  const envelope = box.envelope(dayOf(network.now() * 1000), randomBytes(300))
  const asked = async (mail: RequestOf<'Mail'>['mail']) =>
    (await caller.call(2, { kind: 'Mail', request: encodeRequest({ kind: 'Mail', mail }) })) as Uint8Array
  // The same envelope goes in twice, first sealed by way of relay 1, then on a direct connection
  // to relay 2. The fetch must still show exactly one, since `toMatchObject` also compares the
  // length of arrays.
  expect(await asked({ kind: 'Deposit', envelope })).toHaveLength(2)
  const sender = await Caller.connect(dial(network.relays[2]!.line), key)
  await sender.mail({ kind: 'Deposit', envelope })
  sender.close()
  expect(decodeResponse(await asked({ kind: 'Fetch', entries: box.entry(key), padTo: 2043 }))).toMatchObject({ mail: { envelopes: [envelope] } })
})

test('whoever took a claim sees to it also after a restart, and so does whoever orders', async () => {
  const anna = await call(1)
  await linked(anna)
  const claims: TestClaim[] = []
  // Relays 2 and 3 restart right after they took a claim. In the round of relay 0 the claim goes
  // to relay 4, so there a relay restarts that did not take it. Relay 1 stays up, because Anna's
  // connection enters there.
  for (const [i, relay] of [2, 0, 3].entries()) {
    const claim = claimOf(`@annabel${i}`, anna, network.now())
    expect(await anna.push(relay === 0 ? 4 : relay, claim.thing)).toHaveLength(133)
    claims.push(claim)
    await network.restart(relay)
  }
  const boris = await call(1)
  for (const claim of claims) expect((await found(boris, 3, claim)).state!.ownerKeyHash).toEqual(claim.owner.hash)
})

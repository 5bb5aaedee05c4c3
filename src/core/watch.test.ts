/*
 * Checks watch entries from their layout up to a match with a sealed frame. Queue, decoy and
 * window entries share one layout, which the tests cut open by offset: the key at bytes 1 to 32,
 * then a 16-byte expected tag. Polls, sealed envelopes and Node's own HMAC serve as the other side
 * of the comparisons.
 */
import { createHmac } from 'node:crypto'
import { beforeAll, expect, test } from 'vitest'
import { boxOf, decodeRequest, mailId, readFetchEntry, watchStatement, type RequestOf } from '../wire/index.ts'
import { account_new } from './accounts.ts'
import { ed25519Verify, randomBytes, sha256 } from './binding.ts'
import { fetch_decoy_key, MultiFetch } from './multifetch.ts'
import { acquainted, envelopeOf, write } from './people.fixture.ts'
import { set_delivery_v2 } from './sessions.ts'
import { coreInit } from './start.ts'
import { wake_tag_derive, watch_decoys, watch_decoys_for, watch_queue, watch_set, watch_window } from './watch.ts'

beforeAll(() => coreInit())

const relay = (value: number) => new Uint8Array(32).fill(value)
const both = new Uint8Array([...relay(1), ...relay(2)])

// Each relay adds one 64-byte signature to a common part of 49 bytes: 49 + 64 = 113, and 49 + 2 *
// 64 = 177.
test('entries are 113 bytes for one relay and 177 for two', () => {
  const account = account_new()
  expect(watch_queue(account, 5n, relay(1)).length).toBe(113)
  expect(watch_queue(account, 5n, both).length).toBe(177)
  expect(watch_decoys(3, both).length).toBe(3 * 177)
  expect(() => watch_queue(account, 5n, new Uint8Array(31))).toThrow()
})

test('decoys are the same ones for the life of the account, and a shorter request begins a longer one', () => {
  const account = account_new()
  const many = watch_decoys_for(account, 20, both)
  expect(watch_decoys_for(account, 8, both)).toEqual(many.subarray(0, 8 * 177))
  expect(watch_decoys_for(account_new(), 8, both)).not.toEqual(many.subarray(0, 8 * 177))
})

test('a relay that holds a watch set against the polls finds decoys in both, as it does the mailboxes of contacts', () => {
  const account = account_new()
  const poll = new MultiFetch()
  poll.add_decoys(fetch_decoy_key(account), 0, 18)
  const { mail } = decodeRequest(poll.request2(relay(1), 0)) as RequestOf<'Mail'>
  const { entries: polled } = mail as Extract<typeof mail, { kind: 'Fetch' }>
  const watched = watch_decoys_for(account, 18, relay(1))
  // Keys must agree position by position, so both sides have to derive the decoys in the same
  // order from the same account.
  for (let i = 0; i < 18; i++) expect(watched.slice(i * 113 + 1, i * 113 + 33)).toEqual(readFetchEntry(polled, i).key.slice())
})

test('a watch set shows every relay the same entries in one shuffled order, each with a proof for that relay', () => {
  const account = account_new()
  // One queue and 29 decoys make 30 entries, hence 30 * 16 = 480 bytes of expected tags below.
  const entries = new Uint8Array([...watch_queue(account, 0n, both), ...watch_decoys_for(account, 29, both)])
  const set = watch_set(entries, 2)
  const [first, second] = [0, 1].map((i) => (decodeRequest(set.request(i)) as RequestOf<'Watch'>).entries)
  expect(set.expect.length).toBe(30 * 16)
  expect(second!.map(({ key }) => key)).toEqual(first!.map(({ key }) => key))
  for (const [i, watched] of [first!, second!].entries()) {
    // Request 0 is for the relay filled with 1, hence `i + 1`. The statement names the relay, so a
    // signature made for one does not verify for the other.
    for (const { queue, key, signature } of watched) expect(ed25519Verify(key, signature, watchStatement(queue, key, relay(i + 1)))).toBe(true)
  }
  // The queue rings for every deposit: its expected tag is all zero, wherever it went.
  const place = first!.findIndex(({ queue }) => queue)
  // The tags follow the shuffled order: the slot where the queue landed in the request is also its
  // slot in `expect`.
  expect(set.expect.subarray(place * 16, place * 16 + 16)).toEqual(new Uint8Array(16))
  // Two shuffles of 30 entries agree once in 30! cases, so this does not fail by chance in
  // practice.
  expect(first!.map(({ key }) => key)).not.toEqual((decodeRequest(watch_set(entries, 2).request(0)) as RequestOf<'Watch'>).entries.map(({ key }) => key))
  // One byte less leaves a length that is no multiple of 177.
  expect(() => watch_set(entries.subarray(1), 2)).toThrow()
})

test('a window rings for a frame that was sealed with its bell key, at its own mailbox, and for no other', () => {
  set_delivery_v2(true)
  const [a, b] = acquainted()
  const bell = randomBytes(32)
  const window = watch_window(b.session, a.sign, b.sign, 0, 64, bell, relay(1))
  expect(window.length).toBe(64 * 113)
  // 64 mailboxes are the most that one window takes.
  expect(() => watch_window(b.session, a.sign, b.sign, 0, 65, bell, relay(1))).toThrow()

  // The frames are written in order, so frame `n` belongs to entry `n` of the window. Frame 1 goes
  // without a bell key: its mailbox still matches, but its tag must not.
  const rings = [bell, undefined, bell].map((key, n) => {
    const envelope = envelopeOf(write(a, new Uint8Array(128), { bell: key }).request)
    const entry = window.subarray(n * 113, n * 113 + 113)
    expect(mailId(entry.subarray(1, 33), sha256)).toEqual(boxOf(envelope).slice())
    // The envelope ends in its 16-byte tag. The tag is bound to the mailbox, so frames 0 and 2
    // need different ones under the same key.
    return Buffer.compare(envelope.subarray(-16), entry.subarray(33, 49)) === 0
  })
  expect(rings).toEqual([true, false, true])
})

test('a wake tag is the head of the standard keyed hash', () => {
  const secret = relay(9)
  const queue = new Uint8Array(16).fill(3)
  expect(Buffer.from(wake_tag_derive(secret, queue))).toEqual(createHmac('sha256', secret).update(queue).digest().subarray(0, 16))
})

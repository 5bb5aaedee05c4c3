/*
 * Tests the poll planner with real accounts and two real sessions, so that ids and signatures come
 * from the same key derivation on both sides. Most cases build a plan, fill it up with decoys, mix
 * it, and then read it back either through its slot getters or by decoding the request bytes.
 * Binding is tested from the other end: the peer's session sends a frame, and the envelope taken
 * from its deposit has to lead back to the slot with that session and counter. The sessions are
 * made once and shared, while each plan is fresh.
 */
import { beforeAll, expect, test } from 'vitest'
import { bytesEq, hex } from '../base/bytes.ts'
import {
  decodeBundle, decodeRequest, encodeResponse, fetchStatement, mailboxId, mailId, PAD_HOLD, readFetchEntry, type RequestOf,
} from '../wire/index.ts'
import { account_new, account_sign } from './accounts.ts'
import { ed25519Verify, sha256 } from './binding.ts'
import { account_bundle } from './bundles.ts'
import { session_accept } from './envelopes.ts'
import { session_initiate } from './initials.ts'
import { mail2_fetch } from './mail-frames.ts'
import { fetch_decoy_key, MultiFetch, piece_sel } from './multifetch.ts'
import { send_message_ext, set_delivery_v2 } from './sessions.ts'
import { coreInit } from './start.ts'

/**
 * Must equal the part that `MultiFetch` gives its decoys; that constant is not exported, so it is
 * repeated here.
 */
const DECOY = 0xffffffff
const relay = new Uint8Array(32).fill(1)
const otherRelay = new Uint8Array(32).fill(2)
const none = new Uint8Array(0)

let me: Uint8Array, mySign: Uint8Array, peerSign: Uint8Array, decoyKey: Uint8Array
/** Two sessions with one peer, as both sides hold them. */
let sessions: { mine: Uint8Array; theirs: Uint8Array }[]

beforeAll(async () => {
  await coreInit()
  const peer = account_new()
  me = account_new()
  ;[mySign, peerSign, decoyKey] = [account_sign(me), account_sign(peer), fetch_decoy_key(me)]
  sessions = [0, 1].map(() => {
    const { initial, message, session } = session_initiate(peer, mySign, account_bundle(me), new Uint8Array(128))
    return { theirs: session, mine: session_accept(me, initial, message).session }
  })
})

/** Windows by their counters, filled up with decoys. */
function poll(...windows: number[][]): MultiFetch {
  // Windows take the two sessions in turn: parts 0 and 2 use the first, part 1 the second. Decoys
  // start at the number of real slots, so four real ones are followed by decoys 4 to 17, which
  // makes 18.
  const plan = new MultiFetch()
  windows.forEach((counters, part) => plan.add_many(sessions[part % 2]!.mine, peerSign, mySign, counters, part))
  plan.add_decoys(decoyKey, plan.len, 18 - plan.len)
  plan.mix()
  return plan
}

const slots = (plan: MultiFetch) => Array.from({ length: plan.len }, (_, slot) => ({ part: plan.part(slot), counter: plan.counter(slot) }))

/**
 * The mail form nests its entries one level deeper than the first form. An entry takes 113 bytes,
 * and entry i belongs to slot i of the plan.
 */
function entriesOf(request: Uint8Array) {
  const decoded = decodeRequest(request)
  const { entries } = decoded.kind === 'Mail' ? (decoded.mail as { entries: Uint8Array }) : (decoded as RequestOf<'FetchManyProof'>)
  return Array.from({ length: entries.length / 113 }, (_, i) => readFetchEntry(entries, i))
}

/** What the relay hands out of the mailbox of one frame, in the mail form or the first one. */
function handedOut(session: number, counter: bigint, mailForm: boolean): Uint8Array {
  // Set on each call, so the form never depends on what an earlier test left behind.
  set_delivery_v2(mailForm)
  const dh = decodeBundle(account_bundle(me)).agreement
  const { request } = send_message_ext(
    sessions[session]!.theirs, mySign, dh, peerSign, new Uint8Array(128), counter, none, 0, 0, Date.now(), 0, none, false, none,
  )
  const deposit = decodeRequest(request)
  if (deposit.kind === 'Deposit') return deposit.envelope
  const { envelope } = (deposit as { mail: { envelope: Uint8Array } }).mail
  // The mail form goes through an encoded answer and `mail2_fetch`, so `bind` gets the envelope as
  // a receiver would, not as it was deposited.
  return mail2_fetch(encodeResponse({ kind: 'Mail', mail: { kind: 'Fetched', keepDays: 30, left: false, envelopes: [envelope] } })).get(0)!
}

test('an idle poll asks for the same decoys at every tick, and for as many as a busy one', () => {
  // Each call builds and mixes a new plan; sorting takes out the random order, so only the choice
  // of decoys is compared.
  const ids = () => entriesOf(poll().request(relay, 2043)).map(({ id }) => hex(id)).sort()
  expect(new Set(ids()).size).toBe(18)
  expect(ids()).toEqual(ids())
  expect(poll().request(relay, 2043).length).toBe(poll([0, 1, 2], [7]).request(relay, 2043).length)
  expect(fetch_decoy_key(me)).toEqual(decoyKey)
  expect(fetch_decoy_key(account_new())).not.toEqual(decoyKey)
})

test('counters of a window rise, and what waited longest goes ahead of every other window', () => {
  const firsts = new Set<number>()
  for (let round = 0; round < 50; round++) {
    const plan = new MultiFetch()
    ;[[5, 6, 7], [9, 8], [3, 4]].forEach((counters, part) => plan.add_many(sessions[0]!.mine, peerSign, mySign, counters, part))
    plan.prioritize(1)
    // The windows hold 3 + 2 + 2 = 7 counters, so eleven decoys, 7 to 17, complete the 18.
    plan.add_decoys(decoyKey, 7, 11)
    plan.mix()
    const order = slots(plan)
    const of = (part: number) => order.filter((slot) => slot.part === part).map(({ counter }) => counter)
    // Window 1 was given as 9, 8 and must come out as 8, 9: `mix` sorts by number before it
    // interleaves.
    expect([of(0), of(1), of(2), of(DECOY)]).toEqual([[5, 6, 7], [8, 9], [3, 4], Array.from({ length: 11 }, (_, i) => 7 + i)])
    expect(order.findIndex(({ part }) => part === 1)).toBeLessThan(order.findIndex(({ part }) => part === 0 || part === 2))
    // Place 0 is fixed by the urgent window, so place 1 is the first that chance decides. Over 50
    // rounds it must not always fall to the same window.
    firsts.add(order[1]!.part)
  }
  expect(firsts.size).toBeGreaterThan(1)
})

test('every slot proves its right, to one relay only, in one order for all', () => {
  // 2 ** 33 does not fit in 32 bits: a counter cut short on the way would give a wrong id.
  const plan = poll([0, 1, 2 ** 33], [4])
  const [here, there] = [plan.request(relay, 0), plan.request(otherRelay, 0)].map(entriesOf)
  const [mail, mailThere] = [plan.request2(relay, 0), plan.request2(otherRelay, 0)].map(entriesOf)
  // Both requests come from one mixed plan, so the relay may change the signatures but not the ids
  // or their order.
  expect(here!.map(({ id }) => id)).toEqual(there!.map(({ id }) => id))
  expect(mail!.map(({ id }) => id)).toEqual(mailThere!.map(({ id }) => id))
  for (const [entries, idOf] of [[here!, mailboxId], [mail!, mailId]] as [typeof here, typeof mailboxId][]) {
    for (const { id, key, signature } of entries!) {
      expect(bytesEq(idOf(key, sha256), id)).toBe(true)
      expect(ed25519Verify(key, signature, fetchStatement(id, relay))).toBe(true)
      expect(ed25519Verify(key, signature, fetchStatement(id, otherRelay))).toBe(false)
    }
  }
  // 18 ids in each form and none in common: the two forms of one slot cannot be matched by id.
  expect(new Set([...here!, ...mail!].map(({ id }) => hex(id))).size).toBe(36)
})

test.each([['the mail form', true], ['the first form', false]])('an envelope binds to the slot of its session and counter alone: %s', (_form, mailForm) => {
  // Counter 9 is in both windows, so the counter alone cannot settle the slot. Counter 10 is
  // planned for the second session only, and the first session's frame 10 must find nothing.
  const plan = poll([8, 9], [9, 10])
  const slotOf = (part: number, counter: number) => slots(plan).findIndex((slot) => slot.part === part && slot.counter === counter)
  expect(plan.bind(handedOut(0, 9n, mailForm))).toBe(slotOf(0, 9))
  expect(plan.bind(handedOut(1, 9n, mailForm))).toBe(slotOf(1, 9))
  expect(plan.bind(handedOut(0, 10n, mailForm))).toBe(-1)
  // Entries and slots share their index, so the place of the first decoy also picks its id out of
  // the request.
  const decoy = entriesOf(mailForm ? plan.request2(relay, 0) : plan.request(relay, 0))[slots(plan).findIndex(({ part }) => part === DECOY)]!
  for (const stray of [decoy.id, none, new Uint8Array(60_000)]) expect(plan.bind(stray)).toBe(-1)
})

test('an elder relay is asked for one mailbox, in the 16 KB class', () => {
  const plan = new MultiFetch()
  plan.add(sessions[0]!.mine, peerSign, mySign, 3, 1, 0)
  plan.mix()
  const request = decodeRequest(plan.requestOld(relay)) as RequestOf<'Mail'>
  expect(request.mail).toMatchObject({ kind: 'Fetch', padTo: 16379 })
  expect(entriesOf(plan.requestOld(relay)).length).toBe(1)
  expect(plan.bind(handedOut(0, 3n, true))).toBe(0)
  // `request2` insists on a full plan, and this one has a single slot.
  expect(() => plan.request2(relay, 2043)).toThrow()
})

test('the answer size crosses with its highest bit, however the caller joined it', () => {
  const joined = PAD_HOLD | 2043 | piece_sel(-1, 0)
  // Bitwise operators yield signed 32-bit numbers, so a set highest bit turns the sum negative;
  // `>>> 0` reads the same bits as unsigned, as -1 becomes 4294967295.
  expect(joined).toBeLessThan(0)
  expect(decodeRequest(poll().request(relay, joined))).toMatchObject({ padTo: joined >>> 0 })
})

test('a window that cannot be used is left out and the others stay', () => {
  const plan = new MultiFetch()
  plan.add(sessions[0]!.mine, peerSign, mySign, 0, 4, 0)
  expect(() => plan.add_many(none, peerSign, mySign, [1], 1)).toThrow()
  expect(() => plan.add_many(sessions[0]!.mine, none, mySign, [1], 1)).toThrow()
  // The valid counter 1 is dropped along with -1, since the whole window is checked before any
  // slot is added.
  expect(() => plan.add_many(sessions[0]!.mine, peerSign, mySign, [1, -1], 1)).toThrow()
  // The count is refused before an array of that length is built.
  expect(() => plan.add(sessions[0]!.mine, peerSign, mySign, 0, 2 ** 31, 1)).toThrow()
  expect(plan.len).toBe(4)
  plan.free()
  // Freeing twice must not throw.
  plan.free()
  expect(() => plan.request(relay, 0)).toThrow()
})

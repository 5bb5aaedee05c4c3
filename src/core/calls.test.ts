/*
 * Plays both ends of a call in one process and compares what each side derives. The handshake has
 * a fixed order: the caller's offer, the callee's acceptance, then the caller's finalize, each fed
 * with the body from the step before. After that each side works from its own handle, so equal
 * keys, meeting place and relay order show that both reached the same root.
 */
import { beforeAll, expect, test } from 'vitest'
import { CALL_WORK_BITS, callWork, conduitRole, decodeRequest, type RequestOf } from '../wire/index.ts'
import { grindHolds, sha256 } from './binding.ts'
import {
  call_close, call_conduit, call_glare_cmp, call_offer_accept, call_offer_create, call_offer_finalize, call_recv_key, call_relay_ladder,
  call_send_rekey, type CallKeys,
} from './calls.ts'
import { liveObjects } from './objects.ts'
import { acquainted } from './people.fixture.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())
const START = 1_000_000
/**
 * Each number becomes one relay id of eight equal bytes, so ids(3, 9, 2) is a set of three relays
 * in 24 bytes.
 */
const ids = (...bytes: number[]) => Uint8Array.from(bytes.flatMap((byte) => Array(8).fill(byte)))

function connected(annSet = ids(1, 2, 3, 4), bobSet = ids(3, 9, 2)) {
  const [ann, bob] = acquainted()
  const offer = call_offer_create(ann.account, ann.session, START, annSet)
  const answer = call_offer_accept(bob.account, bob.session, offer.offer_body, bobSet)
  return { ann, bob, offer, answer, keys: call_offer_finalize(offer.handle, ann.session, answer.accept_body) }
}
const sending = ({ k_send, salt4_send, dir_send, epoch }: CallKeys) => [k_send, salt4_send, dir_send, epoch]
const receiving = ({ k_recv, salt4_recv, dir_recv, epoch }: Pick<CallKeys, 'k_recv' | 'salt4_recv' | 'dir_recv' | 'epoch'>) =>
  [k_recv, salt4_recv, dir_recv, epoch]

test('both sides hold the same keys crosswise, minute by minute, and meet at one place', () => {
  const { offer, answer, keys } = connected()
  expect(offer.offer_body.length).toBe(answer.accept_body.length)
  expect([...offer.offer_body.subarray(-3), ...answer.accept_body.subarray(-3)]).toEqual(Array(6).fill(0))
  expect(sending(keys)).toEqual(receiving(answer))
  expect(sending(answer)).toEqual(receiving(keys))
  expect(keys.k_send).not.toEqual(keys.k_recv)
  expect(keys.conduit_id).toEqual(answer.conduit_id)
  expect(call_relay_ladder(keys.handle)).toEqual(call_relay_ladder(answer.handle))
  // Only relays 2 and 3 are in both sets. Their order hangs on the random root and differs from
  // run to run, hence the sorting.
  expect([...new Set(call_relay_ladder(keys.handle))].sort()).toEqual([2, 3])

  const later = call_send_rekey(keys.handle, START + 60_000)
  // Going back to START would give epoch 0, but the epoch of a call never falls, so it stays at 1.
  expect([later.epoch, call_send_rekey(keys.handle, START).epoch]).toEqual([1, 1])
  expect(receiving(call_recv_key(answer.handle, 1))).toEqual(sending(later))
  expect(later.k_send).not.toEqual(keys.k_send)
  // Asking for a receive key does not move the callee's own epoch, which is still 0. The window of
  // 128 therefore ends at 128 exactly.
  expect([call_recv_key(answer.handle, 128).epoch, () => call_recv_key(answer.handle, 129)]).toEqual([128, expect.any(Function)])
  expect(() => call_recv_key(answer.handle, 129)).toThrow()
})

test('a relay gives each side its own slot, for work that the caller does', () => {
  const { answer, keys } = connected()
  const [first, second] = [call_conduit(keys.handle, true), call_conduit(answer.handle, false)].map((request) => decodeRequest(request) as RequestOf<'CallAttach'>)
  expect([first, second].map((attach) => conduitRole(attach!, sha256))).toEqual(['creator', 'joiner'])
  expect(grindHolds(callWork(first!.conduit, first!.token), CALL_WORK_BITS, first!.work!)).toBe(true)
  expect(second!.work).toBeUndefined()
  expect(call_conduit(keys.handle, true).slice(1, 17)).toEqual(keys.conduit_id)
})

test('an acceptance of another call, or a changed one, gives no common keys', () => {
  const { ann, bob } = connected()
  const [one, two] = [1, 2].map(() => call_offer_create(ann.account, ann.session, START, ids(1)))
  const answer = call_offer_accept(bob.account, bob.session, one!.offer_body, ids(1))
  // The call id is compared before any secret is used, so this failure leaves both offers open.
  expect(() => call_offer_finalize(two!.handle, ann.session, answer.accept_body)).toThrow('another call')
  expect(() => call_offer_accept(bob.account, bob.session, new Uint8Array(1536), ids(1))).toThrow()
  const changed = answer.accept_body
  changed[20]! ^= 1
  // The flipped bit leaves the call id intact, so finalize succeeds. The whole acceptance is
  // hashed into the root, though, and the two sides end up at different conduits.
  expect(call_offer_finalize(one!.handle, ann.session, changed).conduit_id).not.toEqual(answer.conduit_id)
})

test('of two who call at once just one answers, and a closed call is gone', () => {
  const { ann, bob, keys } = connected()
  // Both sides compare the same two identity hashes, each with its own first, so the results are
  // opposite.
  expect([call_glare_cmp(ann.account, ann.session), call_glare_cmp(bob.account, bob.session)].sort()).toEqual([-1, 1])
  call_close(keys.handle)
  // Closing an unknown handle does nothing, so a second close is harmless.
  call_close(keys.handle)
  expect(() => call_recv_key(keys.handle, 0)).toThrow('no such call')
  // Closing ends the call behind the handle, while the keys already handed out live until they are
  // freed separately.
  keys.free()
  expect(() => keys.k_send).toThrow()
  expect(liveObjects()['CallKeys']).toBeGreaterThan(0)
})

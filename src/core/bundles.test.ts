/*
 * Exercises the prekeys of an account and the judgement of bundles that a relay sends back, with
 * no network. Rotating and minting return new account bytes beside a publish request, and the
 * tests keep or drop either half to stage a device that is level with the relay, ahead of it or
 * behind it. The request is decoded and turned into a relay's reply, which goes to the check of
 * the own bundle or to the reading of a peer's. The core must be started before an account is
 * made.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import { decodeBundle, decodeRequest, encodeBundle, encodeResponse, type Bundle, type RequestOf } from '../wire/index.ts'
import { account_new, account_pq_gen, account_pq_pub, account_sign, Account, SPK_ROTATE_MS } from './accounts.ts'
import { account_bundle, bundle_info_check, bundle_peer_pq, ownBase, peer_bundle_info, verifiedBundle } from './bundles.ts'
import { mint_otks, otk_count, rotate_spk_force, rotate_spk_if_due } from './prekeys.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

const published = (request: Uint8Array) => decodeRequest(request) as RequestOf<'PublishBundle'>
/** What a relay that took this publication says about it. */
const info = ({ base, oneTime }: RequestOf<'PublishBundle'>) =>
  encodeResponse({ kind: 'BundleInfo', base, pool: oneTime.length, sequence: 4, queued: oneTime })

describe('rotation', () => {
  test('happens once in seven days and gives a new generation of both prekeys', () => {
    const account = account_new()
    // Read after the account is made, so its prekey is at least as old as this says. The minute
    // taken off below absorbs the time between the two.
    const now = Date.now()
    const early = rotate_spk_if_due(account, now + SPK_ROTATE_MS - 60_000)
    expect([early.changed, early.rotated, early.request.length]).toEqual([false, false, 0])
    expect(early.account).toEqual(account)

    const due = rotate_spk_if_due(account, now + SPK_ROTATE_MS)
    expect([due.changed, due.rotated]).toEqual([true, true])
    expect(account_pq_gen(due.account)).toBeGreaterThan(account_pq_gen(account))
    expect(published(due.request).base.pq!.key).toEqual(account_pq_pub(due.account))
    // The week counts from the time passed to the last rotation, so one millisecond later nothing
    // is due.
    expect(rotate_spk_if_due(due.account, now + SPK_ROTATE_MS + 1).rotated).toBe(false)
  })

  test('is due when the last one is stamped in the future', () => {
    expect(rotate_spk_if_due(account_new(), Date.now() - 60_000).rotated).toBe(true)
  })

  test('goes above what a relay serves and keeps the last eight superseded generations', () => {
    let account = account_new()
    const first = new Account(account).current
    // The 40 stands for the generation that the relay serves. The account is at 1, and the new
    // generation must exceed both, hence 41.
    account = rotate_spk_force(account, Date.now(), 40).account
    expect(account_pq_gen(account)).toBe(41)
    // Seven more rotations reach 48. Superseded are then 1 and 41 to 47, exactly eight, so the
    // first prekey can still be found by its id.
    for (let i = 0; i < 7; i++) account = rotate_spk_force(account, Date.now(), 0).account
    expect(new Account(account).prekey(first.id)).toEqual(first)
    // Generation 49 makes a ninth superseded one, and the oldest falls out. Eight kept and the
    // current one give the count of 9.
    account = rotate_spk_force(account, Date.now(), 0).account
    expect(new Account(account).prekey(first.id)).toBeUndefined()
    expect(new Account(account).prekeyCount).toBe(9)
  })
})

test('one-time prekeys get rising ids, are made up to a ceiling, and go one by one', () => {
  let account = account_new()
  const before = new Account(account).oneTimeKeys()
  const { account: more, minted, request } = mint_otks(account, 10)
  expect(minted).toBe(10)
  expect(otk_count(more)).toBe(before.length + 10)
  // The request carries the whole pool and not just the ten new keys: 32 from the start and 10
  // more, with ids 1 to 42.
  expect(published(request).oneTime.map(({ id }) => id)).toEqual(Array.from({ length: before.length + 10 }, (_, i) => i + 1))

  account = new Account(more).withoutOneTime(3)
  expect(new Account(account).oneTime(3)).toBeUndefined()
  expect(new Account(account).oneTime(4)).toEqual(new Account(more).oneTime(4))
  expect(otk_count(account)).toBe(before.length + 9)

  // An absurdly large wish is cut to the ceiling instead of failing. At the ceiling, minting gives
  // back the same account bytes.
  const full = mint_otks(account, 0xffffffff).account
  const { account: same, minted: none } = mint_otks(full, 10)
  expect(none).toBe(0)
  expect(same).toEqual(full)
})

describe("a relay's copy of the own bundle", () => {
  // Copies the compared fields into a plain object, so that toEqual sees these values and nothing
  // else of the result.
  const check = (account: Uint8Array, reply: Uint8Array) => {
    const { kind, present, verified, baseMatch, localGen, relayGen, needRotate, foreign, pool, seq } = bundle_info_check(account, reply)
    return { kind, present, verified, baseMatch, localGen, relayGen, needRotate, foreign, pool, seq }
  }

  test('is in order after a publication, behind after a rotation, ahead after a lost save', () => {
    const account = account_new()
    const { request, account: rotated } = rotate_spk_force(account, Date.now(), 0)
    const current = info(published(request))
    // Rotation leaves the one-time pool alone, so 32 keys are queued and none is foreign. The
    // sequence 4 is the one that info puts into each reply.
    const good = { kind: 1, present: true, verified: true, baseMatch: true, needRotate: false, foreign: 0, pool: 32, seq: 4n }
    // The match is byte for byte against a base that is signed anew here. It works because Ed25519
    // gives the same signature for the same key and message.
    expect(check(rotated, current)).toEqual({ ...good, localGen: 2, relayGen: 2 })
    // Local 3 against 2 at the relay: the copy there is merely old, and publishing again is
    // enough. A rotation is called for only when the relay's generation is equal or higher.
    expect(check(rotate_spk_force(rotated, Date.now(), 0).account, current)).toEqual({ ...good, baseMatch: false, localGen: 3, relayGen: 2 })
    // The device lost what it had published: only a generation above the relay's heals it.
    expect(check(account, current)).toEqual({ ...good, baseMatch: false, needRotate: true, localGen: 1, relayGen: 2 })
    // The same generation made twice from one older copy.
    expect(check(rotate_spk_force(account, Date.now(), 0).account, current)).toMatchObject({ needRotate: true, localGen: 2, relayGen: 2 })
  })

  test('shows one-time prekeys that this device no longer holds', () => {
    const account = account_new()
    // Only the request is kept and the minted account is dropped, so the relay queues ids 1 to 37
    // while the device holds 1 to 32.
    const reply = info(published(mint_otks(account, 5).request))
    expect(check(account, reply).foreign).toBe(5)
    // Minting again from the same account gives ids 33 to 37 once more, but with other keys.
    // Comparing ids alone would report 0 here.
    expect(check(mint_otks(account, 5).account, reply).foreign).toBe(5)
  })

  test('never orders a rotation for a base that this account did not sign', () => {
    const account = account_new()
    // The stranger's base is at generation 10, far above the local 1, so the missing signature of
    // this account is all that holds the rotation back.
    const stranger = info(published(rotate_spk_force(account_new(), Date.now(), 9).request))
    expect(check(account, stranger)).toMatchObject({ present: true, verified: false, needRotate: false })
  })

  test.each([
    ['an error', encodeResponse({ kind: 'Error', text: 'bad request' })],
    ['nothing', new Uint8Array(0)],
    ['noise', new Uint8Array(90).fill(0xa7)],
  ])('is not judged by %s', (_case, reply) => {
    expect(check(account_new(), reply)).toMatchObject({ kind: 0, verified: false, needRotate: false })
    expect(peer_bundle_info(reply, new Uint8Array(32))).toMatchObject({ kind: 0, present: false, verified: false })
  })
})

describe("a peer's bundle", () => {
  test('is read with the key that the address names', () => {
    const account = account_new()
    const bundle = account_bundle(account)
    // A new account is at generation 1 with one-time ids 1 to 32, and its bundle carries the
    // newest of them.
    expect(bundle_peer_pq(bundle, account_sign(account))).toMatchObject({
      verified: true, peerPq: account_pq_pub(account), peerPqGen: 1, prekeyId: 1, oneTimeId: 32,
    })
    expect(bundle_peer_pq(encodeBundle(ownBase(new Account(account))), account_sign(account)).oneTimeId).toBeUndefined()
    // Minting zero keys is a way to get a publish request for the account as it stands.
    expect(peer_bundle_info(info(published(mint_otks(account, 0).request)), account_sign(account)))
      .toMatchObject({ kind: 1, verified: true, gen: 1, pool: 32, seq: 4n })
  })

  // Functions, because a describe body runs while tests are collected, before beforeAll has
  // started the core. Each call makes a new identity.
  const account = () => ownBase(new Account(account_new()))
  const other = () => ownBase(new Account(account_new()))
  // All but the last change one signed part and leave the old signatures in place. The last is
  // validly signed throughout and fails only because its identity is not the expected one.
  test.each<[string, (bundle: Bundle) => Bundle]>([
    ['without its post-quantum key', (b) => ({ ...b, pq: undefined })],
    ['with an older post-quantum generation', (b) => ({ ...b, pq: { ...b.pq!, generation: 0 } })],
    ['with another signed prekey', (b) => ({ ...b, prekey: other().prekey })],
    ['with another prekey generation', (b) => ({ ...b, prekeyId: 7 })],
    ['with another agreement key', (b) => ({ ...b, agreement: other().agreement })],
    ['of another identity', () => other()],
  ])('is refused %s', (_case, change) => {
    const genuine = account()
    const bytes = encodeBundle(change(genuine))
    expect(bundle_peer_pq(bytes, genuine.identity)).toMatchObject({ verified: false, peerPq: new Uint8Array(0), prekeyId: 0 })
    expect(() => verifiedBundle(bytes, genuine.identity)).toThrow()
    // The changed bytes still decode, so the refusals above come from the identity and signature
    // checks and not from a malformed bundle.
    expect(decodeBundle(bytes)).toBeTruthy()
  })
})

/*
 * Takes first contacts from the initiator's call to the receiver's account and checks what each
 * side ends up with. The `initiate` helper makes a deposit request, `envelopeOf` takes the
 * envelope out, and `env_peek` or `env_accept` opens it with the receiver's account. Accounts are
 * plain values: a call gives a new one, and a key is used up or rotated only for a caller who
 * stores it. Several tests rely on this by keeping an older value or by not storing the new one.
 * Sessions of the two sides are compared by their seeds.
 */
import { beforeAll, expect, test } from 'vitest'
import { gConcat, NOTHING } from '../base/bytes.ts'
import { decodeBundle, decodeRequest, encodeBundle, prekeyStatement, queueWork, type RequestOf } from '../wire/index.ts'
import { Account } from './accounts.ts'
import { ed25519Sign, grindHolds, sha256 } from './binding.ts'
import { account_bundle } from './bundles.ts'
import { INITIAL_EXT_LENGTH } from './contents.ts'
import { env_accept, env_id, env_initial_frame, env_peek, session_accept } from './envelopes.ts'
import { reseal_initial, send_initiate, session_initiate } from './initials.ts'
import { accept, envelopeOf, initiate, person, read, write } from './people.fixture.ts'
import { mint_otks, rotate_spk_force } from './prekeys.ts'
import { session_decrypt, session_seed } from './sessions.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

const text = new Uint8Array(128).fill(65)
const route = new Uint8Array(33).fill(1)
/**
 * The number 7 as four little-endian bytes. It must agree with the epoch that the `initiate`
 * helper passes, since `rq` is expected to be the route followed by these bytes.
 */
const epoch = Uint8Array.of(7, 0, 0, 0)
/**
 * Two records, each a type, a length and a value: type 1 with eight bytes, then type 8 with none.
 * Together they take 2 + 8 + 2 = 12 bytes, the part compared below.
 */
const mid = gConcat(Uint8Array.of(1, 8), new Uint8Array(8).fill(5), Uint8Array.of(8, 0))

test('a first contact tells its receiver everything an answer needs', () => {
  const [a, b] = [person(), person()]
  const sent = initiate(a, b, text, { ext: mid, route })
  const envelope = envelopeOf(sent.request)

  const peek = env_peek(b.account, envelope)
  expect([peek.kind, peek.sender, peek.eph, peek.otkId]).toEqual(['initial', a.sign, sent.eph, sent.oneTimeId])
  expect(peek.rq).toEqual(gConcat(route, epoch))
  // The records come back padded to a fixed length, so only the first twelve bytes are those that
  // were given.
  expect([peek.ext.length, peek.ext.subarray(0, 12)]).toEqual([INITIAL_EXT_LENGTH, mid])
  expect(peek.canonId).toEqual(env_id(envelope))

  expect(accept(b, envelope)).toEqual(text)
  expect(read(a, envelopeOf(write(b, text).request))).toEqual(text)
})

test('an initial with a one-time prekey is accepted once; without one its replay gives the same session', () => {
  const [a, b] = [person(), person()]
  const once = envelopeOf(initiate(a, b, text).request)
  // Keeps the account as it was before `accept` stored its successor. The old value still has the
  // one-time key and opens the envelope again, so single use depends on the new account being
  // stored.
  const before = b.account
  accept(b, once)
  expect(() => env_accept(b.account, once)).toThrow()
  expect(env_accept(before, once).plaintext).toEqual(text)

  const sent = initiate(a, b, text, { oneTime: false })
  const again = envelopeOf(sent.request)
  expect(sent.oneTimeId).toBeUndefined()
  // Both accepts start from the same stored account, and the third seed is the initiator's own, so
  // a replay leads back to the one session and not to a second.
  const seeds = [env_accept(b.account, again).session, env_accept(b.account, again).session, sent.session].map(session_seed)
  expect(seeds[1]).toEqual(seeds[0])
  expect(seeds[2]).toEqual(seeds[0])
})

test('a carrier is a new envelope of the same initiate', () => {
  const [a, b] = [person(), person()]
  const sent = initiate(a, b, text, { oneTime: false })
  const carry = (pq: Uint8Array) =>
    envelopeOf(reseal_initial(sent.inner, sent.peer_dh, pq, sent.peer_pq_gen, b.queue.id, b.queue.token, false))
  const envelopes = [envelopeOf(sent.request), carry(sent.peer_pq), carry(sent.peer_pq), carry(NOTHING)]
  // A set compares arrays by identity, so the ids are joined into texts first. Four different ids
  // mean that even the two carriers made from identical arguments differ.
  expect(new Set(envelopes.map((envelope) => env_id(envelope).join())).size).toBe(4)
  for (const envelope of envelopes) expect(env_peek(b.account, envelope).eph).toEqual(sent.eph)
  // The last envelope, sealed without a post-quantum key, is the baseline and so differs from
  // itself by 0; each of the others is 1092 bytes longer.
  expect(envelopes.map(({ length }) => length - envelopes[3]!.length)).toEqual([1092, 1092, 1092, 0])

  // Whoever holds the session already opens the first frame of a carrier on it, once.
  const { session } = env_accept(b.account, envelopes[0]!)
  expect(() => session_decrypt(session, env_initial_frame(b.account, envelopes[1]!))).toThrow()
  // The text is no initial, so `readInitial` raises before anything is sealed.
  expect(() => reseal_initial(text, sent.peer_dh, NOTHING, 0, b.queue.id, b.queue.token, false)).toThrow()
})

// The two sides of the limit: a prekey still opens initials after eight rotations and is gone
// after the ninth.
test.each([
  [0, true],
  [8, true],
  [9, false],
])('an initial made %i rotations ago opens: %s', (rotations, opens) => {
  const [a, b] = [person(), person()]
  const envelope = envelopeOf(initiate(a, b, text).request)
  for (let i = 0; i < rotations; i++) b.account = rotate_spk_force(b.account, 0, 0).account
  // Even a peek has to open the initial, so it already fails when the prekey is gone.
  if (opens) expect(accept(b, envelope)).toEqual(text)
  else expect(() => env_peek(b.account, envelope)).toThrow()
})

test('an envelope does not show by its length which keys of its receiver the sender used', () => {
  const [a, b] = [person(), person()]
  const first = initiate(a, b, text)
  // The first initial used the keys of a new account. Minting and rotating give the second one
  // later keys, so a length that varied with the key ids could show here.
  b.account = rotate_spk_force(mint_otks(b.account, 100).account, 0, 500).account
  const lengths = [first, initiate(a, b, text), initiate(a, b, text, { oneTime: false })].map(({ request }) => envelopeOf(request).length)
  expect(new Set(lengths).size).toBe(1)
})

test('the records of an initial never change its size, and a reply route can only come from the core', () => {
  const [a, b] = [person(), person()]
  // A record of type 4 with 53 bytes, given by the caller through `ext`. The checks below expect
  // it to yield no route by itself and not to displace the real one.
  const forged = gConcat(Uint8Array.of(4, 53), new Uint8Array(53).fill(9))
  const sizes = [{ ext: mid }, { ext: gConcat(mid, Uint8Array.of(5, 33), new Uint8Array(33)), route }, { ext: forged }].map(
    (options) => initiate(a, b, text, options).inner.length,
  )
  expect(new Set(sizes).size).toBe(1)
  const rq = (options: object) => env_peek(b.account, envelopeOf(initiate(a, b, text, options).request)).rq
  expect(rq({ ext: forged })).toEqual(NOTHING)
  expect(rq({ ext: forged, route })).toEqual(gConcat(route, epoch))
})

test('a bundle of somebody else, or a changed one, begins nothing', () => {
  const [a, b, c] = [person(), person(), person()]
  // The bundle of c is genuine in itself; it is refused because its identity is not the one
  // expected.
  expect(() => initiate(a, b, text, { bundle: account_bundle(c.account) })).toThrow()
  const changed = account_bundle(b.account)
  changed[200]! ^= 1
  expect(() => initiate(a, b, text, { bundle: changed })).toThrow()
  // The bundle is verified before the session begins, so a refusal leaves a without one.
  expect(a.session).toEqual(NOTHING)
})

test('a peer without a post-quantum key is reached classically', () => {
  const [a, b] = [person(), person()]
  const own = new Account(b.account)
  const modest = { ...decodeBundle(account_bundle(b.account)), pq: undefined, oneTime: undefined }
  // The reduced bundle is signed again with b's own identity, since `initiate` verifies a bundle
  // before it uses it.
  const bundle = encodeBundle({ ...modest, prekeySignature: ed25519Sign(own.identitySeed, own.identity, prekeyStatement(modest)) })
  const sent = initiate(a, b, text, { bundle })
  expect([sent.peer_pq, sent.peer_pq_gen, sent.oneTimeId]).toEqual([NOTHING, 0, undefined])
  const envelope = envelopeOf(sent.request)
  expect(envelope[16]).toBe(1)
  expect(accept(b, envelope)).toEqual(text)
})

test('a deposit into a public queue carries the work that relays ask for', () => {
  const [a, b] = [person(), person()]
  const { work, envelope } = decodeRequest(initiate(a, b, text, { work: true }).request) as RequestOf<'DepositQueue'>
  // The work is bound to the envelope, so it is checked against the envelope decoded from the same
  // request. Fourteen bits mean 2 ** 14 = 16,384 tries on average.
  expect(grindHolds(queueWork(envelope, sha256), 14, work!)).toBe(true)
  expect((decodeRequest(initiate(a, b, text).request) as RequestOf<'DepositQueue'>).work).toBeUndefined()
})

test('the older forms: into the identity inbox, and the bare agreement', () => {
  const [a, b] = [person(), person()]
  const bundle = account_bundle(b.account)
  const { request } = send_initiate(a.account, b.sign, bundle, text)
  expect(request[0]).toBe(4)
  // The account given back is not stored, so b still has the one-time key and the same bundle
  // serves again below.
  expect(env_accept(b.account, envelopeOf(request)).plaintext).toEqual(text)

  const bare = session_initiate(a.account, b.sign, bundle, text)
  const accepted = session_accept(b.account, bare.initial, bare.message)
  expect(accepted.plaintext).toEqual(text)
  expect(session_seed(accepted.session)).toEqual(session_seed(bare.session))
  // With the account that `session_accept` gave back, the one-time key is used up and the same
  // initial fails.
  expect(() => session_accept(accepted.account, bare.initial, bare.message)).toThrow()
})

/*
 * Builds requests from one account, decodes them again and checks what they prove, to which relay,
 * and how much they tell. `granted` plays the relay's part: it finds the signing key in the
 * decoded request, ties a queue id to that key and verifies the signature for a given relay. No
 * relay runs here; two keys of constant bytes stand for two relays. The account is made after
 * `coreInit` and shared by the tests.
 */
import { beforeAll, expect, test } from 'vitest'
import { bytesEq } from '../base/bytes.ts'
import {
  decodeRequest, queueId, signedPart, sizeClass, PAD_B, type Request, type RequestOf, type SignedRequest,
} from '../wire/index.ts'
import { account_new, account_sign } from './accounts.ts'
import { card_decode, my_queue_id, queue_card } from './addresses.ts'
import { ed25519Verify, sha256 } from './binding.ts'
import { bundleHolds } from './bundles.ts'
import * as core from './requests.ts'
import { coreInit } from './start.ts'

const relay = new Uint8Array(32).fill(1)
const otherRelay = new Uint8Array(32).fill(2)
const tag = new Uint8Array(16).fill(3)
/** Past 2^63: a label is an unsigned number of 64 bits. */
const LABEL = 2n ** 64n - 2n

let account: Uint8Array
beforeAll(async () => {
  await coreInit()
  account = account_new()
})

/** What a relay does before it grants anything. */
function granted(bytes: Uint8Array, at: Uint8Array): boolean {
  const request = decodeRequest(bytes) as Request & SignedRequest & { signature: Uint8Array }
  // The signer stands in one of three places: a key of its own, the account, or the identity
  // inside a published bundle.
  const signer = 'key' in request ? request.key : 'account' in request ? request.account : request.base.identity
  // A queue id is derived from the signer's key. Without this check, anyone could sign with a key
  // of his own for a queue that belongs to another.
  if ('id' in request && !bytesEq(queueId(signer, sha256), request.id)) return false
  return ed25519Verify(signer, request.signature, signedPart(request, at))
}

// Each row builds its request for whichever relay key it is given, so the same request can be made
// for two relays and compared.
test.each<[string, (relay: Uint8Array) => Uint8Array]>([
  ['RegisterQueue', (at) => core.req_register_queue(account, LABEL, true, at)],
  ['RegisterWake', (at) => core.req_register_wake(account, LABEL, tag, at)],
  ['DeleteQueue', (at) => core.req_delete_queue(account, LABEL, at)],
  ['FetchQueue', (at) => core.req_fetch_queue(account, LABEL, at, 16379)],
  ['FetchInbox', (at) => core.req_fetch_mailbox(account, at, 0)],
  ['ReplaceOneTime', (at) => core.req_replace_otks(account, at, 5)],
])('%s is granted by the relay it was built for and by no other', (kind, build) => {
  expect(decodeRequest(build(relay)).kind).toBe(kind)
  expect(granted(build(relay), relay)).toBe(true)
  // The relay's key is part of what is signed, so a relay that receives such a request cannot use
  // it at another.
  expect(granted(build(relay), otherRelay)).toBe(false)
  expect(build(relay)).not.toEqual(build(otherRelay))
  expect(() => build(new Uint8Array(31))).toThrow()
})

test('a queue is registered under the id and token that its address tells to others', () => {
  const request = decodeRequest(core.req_register_queue(account, 7n, false, relay)) as RequestOf<'RegisterQueue'>
  const card = card_decode(queue_card(account, 7n, false))
  expect([request.id, request.token, request.requireWork]).toEqual([card.queue_id, card.write_token, false])
  expect(my_queue_id(account, 7n)).toEqual(request.id)
  // The two labels differ in the highest bit alone: 2^64 - 2 against 2^63 - 2. Were that bit lost
  // on the way, both would give the same id.
  expect(my_queue_id(account, LABEL)).not.toEqual(my_queue_id(account, LABEL - 2n ** 63n))
})

test('a publication is signed as a whole: nobody can lay foreign one-time keys beside a bundle', () => {
  const request = decodeRequest(core.req_publish(account)) as RequestOf<'PublishBundle'>
  expect(bundleHolds(request.base)).toBe(true)
  // The one-time keys travel beside the bundle and not in it, which is why the bundle's own check
  // says nothing about them.
  expect(request.base.oneTime).toBeUndefined()
  expect(request.oneTime.length).toBeGreaterThan(5)
  expect(granted(core.req_publish(account), relay)).toBe(true)
  // The bundle stays as it was and would still hold by itself; the signature over the whole
  // publication is what catches the exchanged keys.
  const foreign = { ...request, oneTime: [{ id: 1, key: relay }] }
  expect(ed25519Verify(request.base.identity, request.signature, signedPart(foreign, relay))).toBe(false)
})

test('an account that asks for itself proves it; asking for a peer tells nothing of the asker', () => {
  expect(granted(core.req_bundle_info(account), relay)).toBe(true)
  // The bytes of `relay` serve here as any peer's key. The request carries that key and no
  // signature, so nothing in it points to the asker.
  expect(decodeRequest(core.req_bundle_info_for(relay))).toEqual({ kind: 'BundleInfo', account: relay, signature: undefined })
  expect(decodeRequest(core.req_fetch_bundle(relay))).toEqual({ kind: 'FetchBundle', account: relay })
  expect(decodeRequest(core.req_prekey_count(account))).toEqual({ kind: 'PrekeyCount', account: account_sign(account) })
})

test('a version tells three numbers and a platform class, and nothing of the build', () => {
  const bytes = core.req_version('0.2.31-test4', 1)
  // The kind, 23, then 0, 2 and 31 from the version, then the platform class 1. The suffix
  // "-test4" leaves no trace, so the plain version below gives the same bytes.
  expect([...bytes]).toEqual([23, 0, 2, 31, 1])
  expect(core.req_version('0.2.31', 1)).toEqual(bytes)
  // Too few numbers, a leading letter, no text at all, and platform classes on either side of the
  // range: each must throw and not be sent in some shortened form.
  for (const [version, platform] of [['0.2', 1], ['v1.2.3', 1], ['', 1], ['1.2.3', 5], ['1.2.3', -1]] as const) {
    expect(() => core.req_version(version, platform)).toThrow()
  }
})

test('releases are asked for by an id of 16 bytes or none, chunks by a hash of 32', () => {
  // An empty id is written as 16 zero bytes after the kind, so the request is 17 bytes long with
  // or without an id.
  expect(core.req_release_manifest(new Uint8Array(0))).toEqual(Uint8Array.from([24, ...Array(16).fill(0)]))
  for (const length of [15, 17]) expect(() => core.req_release_manifest(new Uint8Array(length))).toThrow()
  expect(() => core.req_release_chunk(new Uint8Array(31), 0)).toThrow()
})

test('cover looks like a deposit of either seal, mostly of the hybrid one, and is marked to be dropped', () => {
  const covers = Array.from({ length: 200 }, core.req_cover_deposit)
  for (const cover of covers) expect(decodeRequest(cover)).toMatchObject({ kind: 'Deposit', days: 0, inbox: false })
  // Compared by padded size, since that is what shows outside the encryption. The 4 is for the
  // bytes a frame puts before the request.
  const sizes = covers.map((cover) => sizeClass(4 + cover.length, PAD_B))
  expect(new Set(sizes)).toEqual(new Set([512, 2048]))
  // Covers differ from call to call, so the 200 are judged together: both sizes must occur, and
  // more than 100 must have the larger.
  expect(sizes.filter((size) => size === 2048).length).toBeGreaterThan(100)
})

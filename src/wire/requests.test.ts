/*
 * Pins down the bytes of client requests and what their signatures cover. One sample of each kind
 * is encoded and decoded for the round trip, narrowed to the signed kinds for the statement
 * checks, and damaged for the random rounds. The layout tests spell out offsets by hand, because a
 * change made alike in writer and reader would still pass a round trip. The byte arrays are shared
 * between samples, so a test must not write into them.
 */
import { expect, test } from 'vitest'
import { damaged, seeded } from '../../test/seeded.ts'
import { bytesEq, gConcat, hex } from '../base/bytes.ts'
import { WireError } from './codec.ts'
import { ackForm, PAD_HOLD } from './frames.ts'
import { writeFetchEntry } from './parts.ts'
import { decodeRequest, encodeRequest, signedPart, type Request, type RequestOf, type SignedRequest } from './requests.ts'
import { fill } from './samples.fixture.ts'

/**
 * Each has its own fill byte, so a field read from the wrong place shows: a key that starts one
 * byte early begins with 1 instead of 2.
 */
const [id, key, signature] = [fill(16, 1), fill(32, 2), fill(64, 3)]
const entry = writeFetchEntry({ id, key, signature })
const entries = (length: number) => gConcat(...Array.from({ length }, () => entry))
const envelope = fill(300, 4)
const bundle = {
  identity: key, agreement: key, agreementSignature: signature, prekeyId: 7, prekey: key,
  pq: { generation: 7, key: fill(1184, 5) }, prekeySignature: signature,
}
const names = { version: 1, type: 0xffff, body: fill(9, 6) }
/**
 * Shared by `CallAttach` and `CallBridge`, whose encodings are compared byte for byte below.
 */
const attach = { conduit: id, token: id, otherTokenHash: id, work: 70_000 }

/** One of each, so that a new request cannot be forgotten here. */
const samples: { [K in Request['kind']]: Omit<RequestOf<K>, 'kind'> } = {
  Hello: { anonymous: true },
  PublishBundle: { base: bundle, oneTime: [{ id: 9, key }, { id: 0xffffffff, key }], signature },
  FetchBundle: { account: key },
  PrekeyCount: { account: key },
  Deposit: { inbox: false, days: 365, envelope },
  FetchInbox: { account: key, signature, padTo: 2043 },
  RegisterQueue: { id, key, token: id, requireWork: true, signature },
  DeleteQueue: { id, key, signature },
  DepositQueue: { token: id, work: 2 ** 53 - 1, envelope },
  FetchQueue: { id, key, signature, padTo: 16379 },
  RegisterWake: { id, key, tag: id, signature },
  DepositFeed: { key, work: 5, head: { time: 1_800_000_000, signature }, item: fill(500, 7) },
  FetchFeed: { feed: id, since: 2 ** 40, most: 64 },
  FeedBeacon: { feed: id, epoch: 480_000, token: id },
  FeedStats: { feed: id },
  PurgeFeed: { key, epoch: 1_800_000_000, signature },
  BundleInfo: { account: key, signature },
  ReplaceOneTime: { account: key, sequence: 3, oneTime: [{ id: 1, key }], signature },
  CallAttach: attach,
  CallFrame: { sequence: 2 ** 52, frame: fill(272, 8) },
  CallClose: { conduit: id },
  FetchMany: { ids: [id, id] },
  FetchManyProof: { entries: entries(18), padTo: PAD_HOLD + 2043 },
  Version: { version: { major: 0, minor: 2, patch: 31 }, platform: 1 },
  ReleaseManifest: { have: id },
  ReleaseChunk: { file: key, index: 1000 },
  Watch: { entries: [{ queue: true, key, signature }] },
  CallBridge: { ...attach, peerRelay: fill(8, 9) },
  Names: names,
  Stem: names,
  FetchManyProofAck: { receivedUpTo: 0xfffe, entries: entries(18), padTo: 2043 },
  FetchQueueAck: { receivedUpTo: 1, id, key, signature },
  Mail: { mail: { kind: 'Read', placesOnly: true, after: fill(18, 0), entries: entries(17), padTo: 60_011 } },
  Link: { body: fill(60, 6) },
}
const all = Object.entries(samples).map(([kind, fields]) => ({ kind, ...fields }) as Request)

// Every length is cut at first, then the steps grow: 2 from length 50, 3 from length 100. Each cut
// must throw, so a request that lost its end is never taken for a shorter one.
test.each(all.map((request) => [request.kind, request] as const))('%s reads as it was written, whatever zeros follow, and never in part', (_kind, request) => {
  const bytes = encodeRequest(request)
  expect(decodeRequest(gConcat(bytes, new Uint8Array(100)))).toEqual(decodeRequest(bytes))
  expect(decodeRequest(bytes)).toMatchObject(request)
  for (let length = 0; length < bytes.length; length += 1 + Math.floor(length / 50)) {
    expect(() => decodeRequest(bytes.subarray(0, length))).toThrow(WireError)
  }
})

// One byte of kind, one of count and 18 entries of 113 bytes end at 2036; the flag and five bytes
// of `padTo` make 2042.
test('a poll of 18 slots lies where relay channels and relays look for it', () => {
  const bytes = encodeRequest({ kind: 'FetchManyProof', entries: entries(18), padTo: PAD_HOLD + 2043 })
  expect(bytes.length).toBe(2042)
  expect([...bytes.subarray(0, 2)]).toEqual([22, 18])
  expect(bytes.subarray(2 + 17 * 113, 2036)).toEqual(entry)
  // The leading 1 says `padTo` is present. Seven bits a byte, lowest first: 0x7b + 0x0f * 128 =
  // 2043, and the last byte adds 8 * 2 ** 28, which is `PAD_HOLD`.
  expect([...bytes.subarray(2036)]).toEqual([1, 0xfb, 0x8f, 0x80, 0x80, 0x08])
  // The edge inside an entry: last byte of the key, length of the signature at 48, its first byte.
  expect([...entry.subarray(47, 50)]).toEqual([2, 64, 3])
})

test('a queue fetch lies where relay channels and relays look for it', () => {
  const bytes = encodeRequest({ kind: 'FetchQueue', id, key, signature, padTo: 16379 })
  expect(bytes).toEqual(gConcat(Uint8Array.of(9), id, key, Uint8Array.of(64), signature, Uint8Array.of(1, 0xfb, 0x7f)))
  // 1 + 16 + 32 puts the signature's length at 49. No earlier byte is 64, so the search finds that
  // one.
  expect(bytes.indexOf(64)).toBe(49)
  expect(bytes.length).toBe(117)
})

test('call requests keep the conduit behind the first byte', () => {
  const bytes = encodeRequest({ kind: 'CallAttach', ...attach })
  expect(bytes.subarray(0, 17)).toEqual(gConcat(Uint8Array.of(18), id))
  // A close is the first 17 bytes of an attach under another number.
  expect(decodeRequest(gConcat(Uint8Array.of(20), bytes.subarray(1, 17)))).toMatchObject({ kind: 'CallClose', conduit: id })
  // A bridge is a whole attach with the peer relay behind it, so a field added at the end of
  // `callAttach` alone would keep this true, but one added to `CallBridge` would not.
  const bridge = gConcat(Uint8Array.of(29), bytes.subarray(1), fill(8, 9))
  expect(decodeRequest(bridge)).toMatchObject({ kind: 'CallBridge', ...attach, peerRelay: fill(8, 9) })
})

test('a poll of mail fits the smallest class of polls with every bit of its answer size set', () => {
  // 0xffffffff takes the full five bytes of a 32-bit integer, the longest `padTo` can get.
  const bytes = encodeRequest({ kind: 'Mail', mail: { kind: 'Fetch', entries: entries(18), padTo: 0xffffffff } })
  expect(4 + bytes.length).toBeLessThanOrEqual(2048)
})

test('the acknowledging form adds two bytes behind another first byte', () => {
  const plain = encodeRequest({ kind: 'FetchQueue', id, key, signature })
  // The number is wider than its two bytes: 0x2fffe keeps its low 16 bits, 0xfffe, and stands with
  // the low byte first.
  const form = ackForm(plain, 0x2_fffe)!
  expect(form).toEqual(gConcat(Uint8Array.of(33, 0xfe, 0xff), plain.subarray(1)))
  expect(decodeRequest(form)).toMatchObject({ kind: 'FetchQueueAck', receivedUpTo: 0xfffe, id })
  expect(ackForm(encodeRequest({ kind: 'FetchManyProof', entries: entries(1) }), 5)?.subarray(0, 3)).toEqual(Uint8Array.of(32, 5, 0))
  expect(ackForm(encodeRequest({ kind: 'FeedStats', feed: id }), 5)).toBeUndefined()
})

test('a signature for one relay, one purpose or one value never fits another', () => {
  const requests = all.filter((request): request is Request & SignedRequest => 'signature' in request)
  const [here, there] = [fill(32, 10), fill(32, 11)]
  // `join` turns the bytes into a string, since a `Set` compares arrays by identity and would
  // count equal statements twice.
  const statements = requests.map((request) => signedPart(request, here).join())
  // The two forms of a queue fetch prove the same right.
  expect(new Set(statements).size).toBe(requests.length - 1)
  // A statement that stays the same for another relay isn't bound to one. A new kind that forgets
  // its relay lands in this list and fails the test.
  const unbound = requests.filter((request) => signedPart(request, there).join() === signedPart(request, here).join())
  expect(unbound.map(({ kind }) => kind).sort()).toEqual(['BundleInfo', 'PublishBundle', 'PurgeFeed'])
  // Without a relay an empty array goes to the length check, so a bound kind throws instead of
  // signing something that holds anywhere.
  expect(() => signedPart({ kind: 'DeleteQueue', id, key })).toThrow('relay key')

  const register = { kind: 'RegisterQueue', id, key, token: id, requireWork: true } as const
  expect(signedPart(register, here)).not.toEqual(signedPart({ ...register, requireWork: false }, here))
  const wake = signedPart({ kind: 'RegisterWake', id, key, tag: fill(16, 12) }, here)
  // The last 64 bytes are 16 of id, 16 of tag and 32 of relay key, with no lengths between them.
  expect(wake.subarray(-64)).toEqual(gConcat(id, fill(16, 12), here))
})

test.each([
  ['a list that claims more than the message holds', [21, 60]],
  ['an integer of eleven bytes', [23, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 0x80, 1]],
  ['an integer with a needless byte', [23, 0x81, 0x00, 0, 0, 0]],
  ['a flag that is neither', [0, 2]],
  ['a byte string of four gigabytes', [4, 0, 1, 0xff, 0xff, 0xff, 0xff, 0x0f]],
  ['an unknown variant', [99]],
  ['nothing', []],
])('refuses %s', (_case, bytes) => {
  // The zeros keep a short case from being refused merely for ending early. Empty input gets none:
  // ten zeros would read as a `Hello` with its flag off.
  expect(() => decodeRequest(gConcat(Uint8Array.from(bytes), new Uint8Array(bytes.length && 10)))).toThrow(WireError)
})

test('hostile bytes are refused or read exactly as they stand, and never cost more than they are long', () => {
  const good = all.map(encodeRequest)
  seeded((chance) => {
    const started = performance.now()
    for (let round = 0; round < 20_000; round++) {
      // One round in ten is pure noise; the others start from a good request, which gets past the
      // first byte far more often.
      const bytes = round % 10 ? damaged(good[chance.below(good.length)]!, chance) : chance.bytes(chance.below(200))
      let request: Request
      try {
        request = decodeRequest(bytes)
      } catch (error) {
        // Only `WireError` counts as a refusal. A `RangeError` or `TypeError` out of the decoder
        // fails the test.
        if (error instanceof WireError) continue
        throw error
      }
      // Whatever is accepted must have exactly one spelling, so writing it again gives the same
      // bytes. Those beyond its length are padding and aren't compared.
      const again = encodeRequest(request)
      if (!bytesEq(again, bytes.subarray(0, again.length))) throw new Error(`read otherwise than written: ${hex(bytes)}`)
    }
    // A quarter of a millisecond a round on average, so a length that is believed before it is
    // checked would show as lost time.
    expect(performance.now() - started).toBeLessThan(5000)
  })
})

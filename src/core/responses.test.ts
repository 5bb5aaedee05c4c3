/*
 * Feeds the parsers of relay answers with one table of samples, encoded by the wire encoder as a
 * relay would send them. The tests give a parser the answer it is made for and others beside it,
 * and check that refusal, absence and a foreign kind stay apart. Others check that results are
 * copies and that a relay's false claims are dropped. The last one damages the same encodings at
 * random and asks only that the total parsers return. `coreInit` runs before them, because the
 * parsers and the account functions rest on the binding.
 */
import { beforeAll, expect, test } from 'vitest'
import { damaged, seeded } from '../../test/seeded.ts'
import { enc, hex } from '../base/bytes.ts'
import { decodeBundle, encodeResponse, type Response } from '../wire/index.ts'
import { account_new } from './accounts.ts'
import { sha256 } from './binding.ts'
import { account_bundle } from './bundles.ts'
import * as core from './responses.ts'
import { coreInit } from './start.ts'

beforeAll(() => coreInit())

const fill = (length: number, byte: number) => new Uint8Array(length).fill(byte)
const file = fill(32, 1)
/**
 * The order of the entries counts: two tests below compare lists filtered from `names`, so a new
 * entry that succeeds or refuses must be added there too. An entry is also raw material for the
 * damage test at the end.
 */
const answers = {
  ok: { kind: 'Ok' },
  busy: { kind: 'Error', text: 'busy' },
  oldRelay: { kind: 'Error', text: 'bad request' },
  none: { kind: 'Count', count: 0 },
  noBundle: { kind: 'Bundle' },
  envelopes: {
    kind: 'Envelopes', envelopes: [fill(40, 2), fill(50, 3)], deferred: Uint8Array.of(4), held: Uint8Array.of(),
    piece: { slot: 3, index: 1, of: 2, tag: fill(8, 0xab), bytes: fill(9, 5) },
  },
  onlyHeld: { kind: 'Envelopes', envelopes: [], deferred: Uint8Array.of(), held: Uint8Array.of(17) },
  page: { kind: 'FeedItems', items: [fill(3, 1)], head: { index: 2 ** 40, time: 1_800_000_000, signature: fill(64, 1) } },
  push: { kind: 'ConduitPush', sequence: 2 ** 50, frame: fill(100, 6) },
  gone: { kind: 'ConduitState', peerPresent: false },
  version: {
    kind: 'Version', version: { major: 0, minor: 2, patch: 31 }, build: fill(8, 0xcd), capabilities: 2n ** 60n + 1n,
    release: { sequence: 7, epoch: 1, id: fill(16, 0xef) },
  },
  manifest: { kind: 'ReleaseManifest', manifest: { json: enc('{}'), signature: fill(64, 7) } },
  noManifest: { kind: 'ReleaseManifest' },
  chunk: { kind: 'ReleaseChunk', file, index: 2, data: fill(10, 8) },
  noChunk: { kind: 'ReleaseChunk', file, index: 2 },
  mailOk: { kind: 'Mail', mail: { kind: 'Ok' } },
  mailRefused: { kind: 'Mail', mail: { kind: 'Refused', code: 4 } },
} satisfies Record<string, Response>
const bytesOf = (name: keyof typeof answers) => encodeResponse(answers[name])
const names = Object.keys(answers) as (keyof typeof answers)[]

test('success is an Ok of either form and nothing else', () => {
  expect(names.filter((name) => core.resp_is_ok(bytesOf(name)))).toEqual(['ok', 'mailOk'])
  // Neither an empty answer nor one of zeros may pass for success.
  expect([new Uint8Array(0), new Uint8Array(512)].map(core.resp_is_ok)).toEqual([false, false])
})

test('a refusal keeps its words, and nothing else has any', () => {
  // `?? []` makes an answer without an error text vanish from the flattened list, while a text
  // stays as one element. The object's keys keep the order in which the texts were first met.
  const texts = Object.fromEntries(names.flatMap((name) => core.resp_error(bytesOf(name)) ?? []).map((text) => [text, true]))
  expect(Object.keys(texts)).toEqual(['busy', 'bad request', 'mail error 4'])
})

test('a count of none is a count', () => {
  // 0 is falsy, so callers have to compare with undefined to tell an empty store from an answer of
  // another kind.
  expect(core.resp_count(bytesOf('none'))).toBe(0)
  expect(core.resp_count(bytesOf('ok'))).toBeUndefined()
})

test('a relay that is busy does not read as a peer without keys', () => {
  expect(core.resp_bundle(bytesOf('noBundle'))).toBeUndefined()
  expect(() => core.resp_bundle(bytesOf('busy'))).toThrow('busy')
  const bundle = account_bundle(account_new())
  // The bundle is decoded, sent and encoded again by the parser; the bytes must come out the same
  // as the account wrote them.
  expect(core.resp_bundle(encodeResponse({ kind: 'Bundle', bundle: decodeBundle(bundle) }))).toEqual(bundle)
})

test('an envelope list gives copies of what came, and tells what stayed behind', () => {
  const bytes = bytesOf('envelopes')
  const list = core.resp_envelopes(bytes)
  // Wiping the answer after parsing shows that the list holds no view into the caller's buffer.
  bytes.fill(0)
  expect([list.len, list.is_empty, list.get(1), list.get(2)]).toEqual([2, false, fill(50, 3), undefined])
  // A read hands out a fresh copy, so overwriting it must leave the next read as it was.
  list.get(0)!.fill(9)
  expect(list.get(0)).toEqual(fill(40, 2))
  expect([list.deferred, list.held]).toEqual([Uint8Array.of(4), new Uint8Array(0)])
  expect([list.piece_slot, list.piece_idx, list.piece_n, list.piece_tag, list.piece_bytes]).toEqual([3, 1, 2, 'ab'.repeat(8), fill(9, 5)])
  list.free()
  expect(() => list.len).toThrow()

  const held = core.resp_envelopes(bytesOf('onlyHeld'))
  // An empty list may still report a slot that was held back, so `is_empty` does not mean that
  // nothing waits.
  expect([held.len, held.is_empty, held.held.length, held.piece_slot]).toEqual([0, true, 1, -1])
  expect(() => core.resp_envelopes(bytesOf('busy'))).toThrow()
})

// The sound piece is slot 3, index 1 of 2. Each case breaks one condition only: the cap on the
// number of pieces, an index below `of` (with 2 pieces the last is 1), or a slot below
// `FETCH_SLOTS`.
test.each([
  ['more pieces than an envelope has', { index: 0, of: 2 ** 32 - 1 }],
  ['a piece beyond the last', { index: 2, of: 2 }],
  ['a slot that was not asked', { slot: 18 }],
])('a relay that tells of %s sends no piece; the envelopes beside it count', (_case, lie) => {
  const { piece, ...rest } = answers.envelopes
  const list = core.resp_envelopes(encodeResponse({ ...rest, piece: { ...piece, ...lie } } as Response))
  expect([list.len, list.piece_slot, list.piece_n]).toEqual([2, -1, 0])
})

test('a page of a channel, its head beacon in 64 bits; a refusal is an empty page', () => {
  const page = core.resp_feed_items(bytesOf('page'))
  expect([page.len, page.get(0), page.hasHead, page.headIndex, page.headTs]).toEqual([1, fill(3, 1), true, 2n ** 40n, 1_800_000_000n])
  // Unlike `resp_bundle`, this parser does not throw on a refusal: who must know the difference
  // has to ask `resp_error` as well.
  const refused = core.resp_feed_items(bytesOf('busy'))
  expect([refused.isEmpty, refused.hasHead]).toEqual([true, false])
})

test('pushes of a call', () => {
  expect(core.resp_conduit(bytesOf('push'))).toMatchObject({ kind: 8, seq: 2 ** 50, payload: fill(100, 6) })
  expect(core.resp_conduit(bytesOf('gone'))).toMatchObject({ kind: 9, peer_present: false })
  expect(() => core.resp_conduit(bytesOf('ok'))).toThrow()
})

test('a version report keeps its bits apart from the number that rounds them away', () => {
  // 2^60 + 1 has no exact double, so `caps` comes out as 2^60 and the lowest bit is lost. The
  // flags are taken from the bigint before that rounding. The answer names no minimum client,
  // which reads as an empty string.
  expect(core.resp_version(bytesOf('version'))).toEqual({
    ver: '0.2.31', build: 'cd'.repeat(8), caps: 2 ** 60, cap_release: true, cap_class: false,
    rel_seq: 7, rel_epoch: 1, rel_id: 'ef'.repeat(16), min_client: '',
  })
  expect(core.resp_version(bytesOf('oldRelay'))).toBeUndefined()
})

test('an error is never absence: manifests', () => {
  expect(core.resp_release_manifest(bytesOf('manifest'))).toEqual({
    kind: 'manifest', json: enc('{}'), sig: fill(64, 7), id: hex(sha256(enc('{}'))).slice(0, 32),
  })
  expect(core.resp_release_manifest(bytesOf('noManifest'))).toEqual({ kind: 'none' })
  expect(core.resp_release_manifest(bytesOf('busy'))).toEqual({ kind: 'error', error: 'busy' })
  expect(core.resp_release_manifest(bytesOf('ok'))).toEqual({ kind: 'invalid' })
  // 16 KiB and one byte, as no relay of ours would write it.
  const tooLong = [11, 1, 0x81, 0x80, 0x01, ...Array(16_385).fill(32), 1, 0]
  // The decoder throws at this length and `read` turns that into undefined, so the parser says
  // "invalid" instead of failing.
  expect(core.resp_release_manifest(Uint8Array.from(tooLong))).toEqual({ kind: 'invalid' })
})

test('an error is never absence: chunks, which answer one file and one index', () => {
  expect(core.resp_release_chunk(bytesOf('chunk'), file, 2)).toEqual({ kind: 'chunk', data: fill(10, 8) })
  expect(core.resp_release_chunk(bytesOf('noChunk'), file, 2)).toEqual({ kind: 'lack' })
  expect(core.resp_release_chunk(bytesOf('busy'), file, 2)).toEqual({ kind: 'error', error: 'busy' })
  // The same bytes were good for index 2. Without this comparison a relay could pass off one chunk
  // as another.
  expect(core.resp_release_chunk(bytesOf('chunk'), file, 3)).toEqual({ kind: 'invalid' })
  expect(core.resp_release_chunk(bytesOf('chunk'), fill(32, 2), 2)).toEqual({ kind: 'invalid' })
  // A file id of 31 bytes is the caller's own mistake, not the relay's, so it throws before the
  // answer is looked at.
  expect(() => core.resp_release_chunk(bytesOf('chunk'), fill(31, 1), 2)).toThrow()
})

test('no bytes of a relay make the total parsers fail', () => {
  const good = names.map(bytesOf)
  // Parsers that throw by design are left out. The chunk parser gets a file id of the right
  // length, since a wrong one would throw whatever the relay sent.
  const total = [
    core.resp_is_ok, core.resp_error, core.resp_count, core.resp_version, core.resp_release_manifest,
    (bytes: Uint8Array) => core.resp_release_chunk(bytes, file, 2),
  ]
  seeded((chance) => {
    for (let round = 0; round < 5000; round++) {
      // Every fifth round takes plain random bytes, the other 4,000 a damaged good answer, which
      // gets further into the decoder. Results are not compared; a throw is what fails the test.
      const bytes = round % 5 ? damaged(good[chance.below(good.length)]!, chance) : chance.bytes(chance.below(100))
      for (const parse of total) parse(bytes)
    }
  })
})

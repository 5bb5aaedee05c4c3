/*
 * Pins down the bytes of a relay's answers in the same way: samples of each kind go through a
 * round trip, a few fixed numbers are compared by hand, and damaged encodings must be refused or
 * written back unchanged.
 */
import { expect, test } from 'vitest'
import { damaged, seeded } from '../../test/seeded.ts'
import { bytesEq, gConcat, hex } from '../base/bytes.ts'
import { WireError } from './codec.ts'
import { decodeResponse, encodeResponse, type Response, type ResponseOf } from './responses.ts'
import { fill } from './samples.fixture.ts'

const [id, key, signature] = [fill(16, 1), fill(32, 2), fill(64, 3)]
const bundle = {
  identity: key, agreement: key, agreementSignature: signature, prekeyId: 7, prekey: key, prekeySignature: signature,
  oneTime: { id: 3, key },
}
const version = { major: 1, minor: 2, patch: 3 }

/**
 * The mapped type demands a sample for each kind, so a new answer without one doesn't compile.
 * Several values sit at an edge: slot 17 is the last of 18, 639 the last place in a watch of 640
 * boxes, and the capabilities set bit 63, which a signed or floating-point number would lose.
 */
const samples: { [K in Response['kind']]: Omit<ResponseOf<K>, 'kind'> } = {
  Ok: {},
  Error: { text: 'занят' },
  Count: { count: 0 },
  Bundle: { bundle },
  Envelopes: {
    envelopes: [fill(300, 4), fill(0, 0)], deferred: Uint8Array.of(3), held: Uint8Array.of(0, 17),
    piece: { slot: 5, index: 1, of: 3, tag: fill(8, 5), bytes: fill(1920, 6) },
  },
  FeedItems: { items: [fill(100, 7)], head: { index: 2 ** 33, time: 1_800_000_000, signature } },
  BundleInfo: { base: bundle, pool: 12, sequence: 4, queued: [{ id: 3, key }] },
  ConduitPush: { sequence: 2 ** 52, frame: fill(272, 8) },
  ConduitState: { peerPresent: true },
  Version: { version, build: fill(8, 9), capabilities: 2n ** 63n + 65n, release: { sequence: 9, epoch: 1, id }, minClient: version },
  ReleaseManifest: { manifest: { json: fill(900, 10), signature } },
  ReleaseChunk: { file: key, index: 70_000, data: fill(650, 11) },
  Names: { version: 1, type: 7, body: fill(5, 12) },
  Stem: { version: 1, type: 0xffff, body: fill(0, 0) },
  Mail: { mail: { kind: 'Fetched', keepDays: 30, left: true, envelopes: Array(255).fill(fill(9, 13)) } },
  WatchHit: { index: 639, tail: id },
  Link: { body: fill(60, 14) },
}
const all = Object.entries(samples).map(([kind, fields]) => ({ kind, ...fields }) as Response)

// `toMatchObject` lets the decoded answer carry fields that the sample leaves out, such as `end`
// of `FeedItems`; the padded and the plain reading must still be equal in full.
test.each(all.map((response) => [response.kind, response] as const))('%s reads as it was written, with or without padding', (_kind, response) => {
  const bytes = encodeResponse(response)
  expect(decodeResponse(bytes)).toMatchObject(response)
  expect(decodeResponse(gConcat(bytes, new Uint8Array(50)))).toEqual(decodeResponse(bytes))
})

test('the numbers that clients tell apart, and nothing but zeros is no answer', () => {
  const first = Object.fromEntries(all.map((response) => [response.kind, encodeResponse(response)[0]]))
  expect(first).toMatchObject({ ConduitPush: 8, ConduitState: 9, Version: 10, ReleaseManifest: 11, ReleaseChunk: 12 })
  // Requests differ here: their number 0 is `Hello`, so zeros do read as one.
  expect(() => decodeResponse(new Uint8Array(512))).toThrow(WireError)
})

test('a mail answer counts its envelopes in one byte', () => {
  const bytes = encodeResponse({ kind: 'Mail', ...samples.Mail })
  // In order: `Mail`, the kind of mail answer, `keepDays`, `left`, the count, and the length of
  // the first envelope. As a variable-length integer, 255 would take two bytes, 0xff and 1.
  expect([...bytes.subarray(0, 6)]).toEqual([15, 3, 30, 1, 255, 9])
})

test('hostile answers are refused or read exactly as they stand', () => {
  // `Error` is left out, yet damage to a first byte can still turn another answer into one, so the
  // loop has to handle that kind too.
  const good = all.filter(({ kind }) => kind !== 'Error').map(encodeResponse)
  seeded((chance) => {
    for (let round = 0; round < 10_000; round++) {
      const bytes = damaged(good[chance.below(good.length)]!, chance)
      let response: Response
      try {
        response = decodeResponse(bytes)
      } catch (error) {
        if (error instanceof WireError) continue
        throw error
      }
      // Text is read leniently: damage becomes a mark.
      const again = response.kind === 'Error' ? new Uint8Array(0) : encodeResponse(response)
      // For an `Error` both sides are empty and the comparison passes; it then shows only that
      // decoding threw nothing unexpected.
      if (!bytesEq(again, bytes.subarray(0, again.length))) throw new Error(`read otherwise than written: ${hex(bytes)}`)
    }
  })
})

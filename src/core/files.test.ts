/*
 * Carries files from File2Out to File2In with no relay between: envelopes are taken out of the
 * encoded deposits and opened directly. Sender and reader share the link alone, and a sender is
 * exported and restored on the way to show that its keys and counts survive. Other cases cover the
 * hash fed in pieces, the lengths of links and requests, and malformed links.
 */
import { beforeAll, expect, it } from 'vitest'
import { hex } from '../base/bytes.ts'
import { decodeRequest, MAX_FILE_ENVELOPE, type RequestOf } from '../wire/index.ts'
import { randomBytes, sha256 } from './binding.ts'
import { coreInit, File2Hash, File2In, File2Out, file2_box_chunks, file2_chunk_data, file2_chunks, file2_max, file2_new } from './index.ts'

const NOW = Date.UTC(2026, 3, 1)
const D = file2_chunk_data()
beforeAll(() => coreInit())

const envelopeIn = (request: Uint8Array): Uint8Array => {
  const { mail } = decodeRequest(request) as RequestOf<'Mail'>
  if (mail.kind !== 'Deposit') throw new Error('no deposit')
  return mail.envelope
}

it('hashes in any split as in one go', () => {
  const bytes = randomBytes(200_000)
  const hash = new File2Hash()
  // The empty piece [64, 64] must leave the hash as it was.
  for (const [from, to] of [[0, 1], [1, 64], [64, 64], [64, 150_000], [150_000, 200_000]]) hash.update(bytes.subarray(from, to))
  expect(hash.finish()).toEqual(sha256(bytes))
})

it('carries a file of any size in chunks that fill their envelopes, and in links of the lengths that others expect', () => {
  const shape = (size: number) => {
    const out = file2_new(size, randomBytes(32))
    return [out.n(), out.boxes(), out.link(true).length, out.link(false).length]
  }
  // A link has 77 bytes and 32 for each mailbox, and a personal one 32 more: 1001 chunks need two
  // mailboxes, so 77 + 64 = 141, and 173 with the erase secret.
  expect([shape(0), shape(1000 * D), shape(1000 * D + 1), shape(file2_max())]).toEqual([
    [1, 1, 109, 141], [1000, 1, 109, 141], [1001, 2, 141, 173], [17_986, 18, 653, 685],
  ])
  expect(() => file2_chunks(file2_max() + 1)).toThrow()
  const request = file2_new(D, randomBytes(32)).chunk(0, randomBytes(D), NOW)
  expect([request.length, envelopeIn(request).length]).toEqual([59_904, MAX_FILE_ENVELOPE])
})

it('opens what its sender sealed, in its own mailbox, and nothing else', () => {
  const [data, other] = [randomBytes(D), randomBytes(10)]
  // Fills mailbox 0 with 1000 chunks and leaves ten bytes for chunk 1000, the first in mailbox 1.
  const size = file2_box_chunks() * D + 10
  const out = File2Out.restore(file2_new(size, sha256(data)).export())
  const [first, last] = [envelopeIn(out.chunk(0, data, NOW)), envelopeIn(out.chunk(1000, other, NOW))]
  const inn = new File2In(out.link(false))
  const group = new File2In(out.link(true))
  expect([inn.fid(), group.fid()]).toEqual([out.fid(), out.fid()])
  expect([inn.open(first).index(), inn.open(first).data(), group.open(last).index(), group.open(last).data()]).toEqual([0, data, 1000, other])
  expect([hex(inn.erase(1)), group.erase(1).length]).toEqual([hex(out.erase(1)), 0])

  const forged = first.slice()
  forged[200]! ^= 1
  // The same size and hash, but new random keys: the deposit key of the envelope is not in this
  // link.
  const stranger = new File2In(file2_new(size, sha256(data)).link(false))
  expect([() => inn.open(forged), () => stranger.open(first)].map((open) => { try { return open() } catch { return 'refused' } }))
    .toEqual(['refused', 'refused'])
})

it('seals no more into a mailbox than relays keep, and remembers the count', () => {
  let out = file2_new(1, randomBytes(32))
  for (let i = 0; i < 1024; i++) out.chunk(0, Uint8Array.of(1), NOW)
  out = File2Out.restore(out.export())
  expect([out.room(0), out.sealedIn(0), out.bornD(0) > 0, out.sealedIn(7)]).toEqual([false, 1024, true, 0])
  expect(() => out.chunk(0, Uint8Array.of(1), NOW)).toThrow('file retry budget')
})

it('takes no malformed link', () => {
  const link = file2_new(5, randomBytes(32)).link(true)
  // In turn: a shifted kind byte, a length that holds no whole number of keys, an unknown kind, 7
  // chunks for 5 bytes, a size of 16,711,935 bytes that would need 280 chunks and not 1, and
  // nothing at all.
  for (const bad of [link.subarray(1), link.slice(0, -1), link.with(0, 9), link.with(1, 7), link.with(5, 0xff).with(7, 0xff), new Uint8Array(0)]) {
    expect(() => new File2In(bad)).toThrow()
  }
})

/*
 * Seals a random file into a new channel twice, in one call and then chunk by chunk, and opens
 * both rows of items with the channel's public key to get the same bytes back. A table of place
 * strings then tries the bounds of file_blob_ref_parse.
 */
import { beforeAll, expect, test } from 'vitest'
import { gConcat } from '../base/bytes.ts'
import { decodeRequest, type RequestOf } from '../wire/index.ts'
import { randomBytes } from './binding.ts'
import {
  coreInit, feed_blob_chunk_size, feed_create, feed_item_index, feed_open_blob_chunk, file_blob_ref_parse, file_blob_seal,
  file_blob_seal_chunk, file_max_blob_chunks,
} from './index.ts'

beforeAll(() => coreInit())
const item = (request: Uint8Array) => (decodeRequest(request) as RequestOf<'DepositFeed'>).item

test('a file sealed whole or chunk by chunk gives the same row of items', () => {
  const channel = feed_create('f')
  const key = randomBytes(32)
  const size = feed_blob_chunk_size()
  // Two full chunks and 9 bytes make three items, so the requests 0 to 2 exist and request 3 is
  // undefined.
  const file = randomBytes(2 * size + 9)
  const whole = file_blob_seal(channel.secret, key, file)
  expect([whole.refStr, whole.request(3)]).toEqual([`0:3:${file.length}`, undefined])

  // Starts again from the channel's first secret. Each sealing returns the secret for the next
  // one; without carrying it on, the index would start at 0 again.
  let { secret } = channel
  const one = [0, 1, 2].map((k) => {
    const sealed = file_blob_seal_chunk(secret, key, file.subarray(k * size, (k + 1) * size))
    secret = sealed.secret
    expect(sealed.index).toBe(k)
    return item(sealed.request)
  })
  for (const items of [one, [0, 1, 2].map((k) => item(whole.request(k)!))]) {
    expect(items.map(feed_item_index)).toEqual([0, 1, 2])
    expect(gConcat(...items.map((each) => feed_open_blob_chunk(channel.feedSignPub, key, each)))).toEqual(file)
  }
  expect(() => file_blob_seal(channel.secret, key, new Uint8Array(8 * 2 ** 20 + 1))).toThrow()
  expect(() => file_blob_seal_chunk(channel.secret, key, new Uint8Array(size + 1))).toThrow()
})

// The second row passes because the count is not compared with the size. 9999999999999999 has the
// 16 digits allowed, but lies above 2 ** 53 - 1.
test.each([
  ['0:4267:209715200', [0, 4267, 209_715_200]],
  ['0:4267:1048576', [0, 4267, 1_048_576]],
  [`0:${2 ** 20}:1`, undefined], ['0:0:0', undefined], ['0:1', undefined], ['-1:1:1', undefined], ['9999999999999999:1:1', undefined],
])('the place of a file, %s, is read within its bounds', (ref, parts) => {
  expect(file_max_blob_chunks()).toBeGreaterThanOrEqual(4267)
  if (!parts) return expect(() => file_blob_ref_parse(ref)).toThrow()
  const { start, count, size } = file_blob_ref_parse(ref)
  expect([start, count, size]).toEqual(parts)
})

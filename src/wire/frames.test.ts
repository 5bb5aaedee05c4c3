/*
 * Pins the sizes in which requests and answers travel, so that only a size class shows and not the
 * exact length. Requests get their classes by first byte, answers by the kind of request and its
 * `padTo`; the rest covers the bytes of a frame and the selector bits that share a number with
 * `padTo`.
 */
import { expect, test } from 'vitest'
import { answerSize, frame, PAD_B, PAD_CALL, PAD_HOLD, PAD_V2, pieceSelector, requestSizes, sizeClass } from './frames.ts'
import type { Request } from './requests.ts'

// A class includes its own size. The same 59_908 bytes land in different classes by first byte,
// and a frame above the largest class keeps its length.
test.each([
  [512, 22, 512],
  [513, 22, 2048],
  [59_908, 34, 60_016],
  [59_908, 11, 65_519],
  [65_520, 22, 65_520],
])('a request frame of %i bytes with first byte %i travels in %i', (length, variant, size) => {
  expect(sizeClass(length, requestSizes(variant))).toBe(size)
})

const poll = (padTo?: number): Request => ({ kind: 'FetchManyProof', entries: new Uint8Array(0), padTo })
const mail = (padTo?: number): Request => ({ kind: 'Mail', mail: { kind: 'Fetch', entries: new Uint8Array(0), padTo } })
const read = (padTo?: number): Request =>
  ({ kind: 'Mail', mail: { kind: 'Read', placesOnly: false, after: new Uint8Array(18), entries: new Uint8Array(0), padTo } })

// The answer's length counts as well as `padTo`: 2045 bytes and the four of the frame id make
// 2049, one too many for 2048. Only the read by cursor gets 60_016; a poll of mail passes over
// that class.
test.each([
  ['nothing asked', poll(), 1, 512],
  ['the smallest class of polls', poll(2043), 1, 2048],
  ['the same, to be kept', poll(PAD_HOLD + 2043), 1, 2048],
  ['an answer that outgrows what was asked', poll(2043), 2045, 8192],
  ['the 8 KB class', poll(8187), 1, 8192],
  ['the 16 KB class', poll(16379), 1, 16384],
  ['the top class', poll(16384), 1, 65_519],
  ['more than a message can hold', poll(0xffff), 1, 65_519],
  ['the same for a poll of mail', mail(16384), 1, 65_519],
  ['a file read by cursor', read(60_011), 1, 60_016],
])('an answer fills the class that was asked for: %s', (_case, request, length, size) => {
  expect(answerSize(request, length)).toBe(size)
})

test('a frame is its id, least significant byte first, the body, and zeros', () => {
  expect([...frame(0xfffffffe, Uint8Array.of(7, 8), 8)]).toEqual([0xfe, 0xff, 0xff, 0xff, 7, 8, 0, 0])
  expect(sizeClass(100, PAD_CALL)).toBe(128)
  expect(PAD_V2.filter((size) => !PAD_B.includes(size))).toEqual([60_016])
})

test('a piece selector leaves the answer size and the hold flag alone', () => {
  const selectors = [pieceSelector(-1, 0), ...[0, 17].flatMap((slot) => [0, 31].map((index) => pieceSelector(slot, index)))]
  // The low 16 bits stay free for the size asked for. Even slot -1 gives a selector above zero, so
  // it differs from asking for no piece.
  for (const selector of selectors) {
    expect(selector).toBeGreaterThan(0)
    expect(selector & 0xffff).toBe(0)
    expect(selector).toBeLessThan(PAD_HOLD)
  }
  expect(new Set(selectors).size).toBe(5)
})

import { afterEach, expect, test, vi } from 'vitest'
import { callBodyProfile, callMarkProfile, callOfferAge, callPeerSet, isStale } from './body.ts'

const MINUTE = 60_000
const varint = (value: number): number[] => (value < 128 ? [value] : [(value % 128) | 128, ...varint(Math.floor(value / 128))])
const sized = (length: number, fill: number): number[] => [...varint(length), ...new Array<number>(length).fill(fill)]
const fixed = (length: number): number[] => new Array<number>(length).fill(9)

/** As the core lays it out: id, start, key, key of the second kind, salt, abilities, relays, and room for the mark. */
const offer = (start: number, set: number[]) =>
  Uint8Array.from([...fixed(16), ...varint(start), ...fixed(32), ...sized(1184, 7), ...fixed(16), ...sized(3, 1), ...varint(set.length), ...set, 0, 0, 0, 0])
const answer = (set: number[]) =>
  Uint8Array.from([...fixed(16), ...fixed(32), ...sized(1088, 7), ...fixed(16), ...sized(0, 1), ...varint(set.length), ...set, 0, 0, 0])

afterEach(() => void vi.useRealTimers())

test('the relays of the other side are found behind everything else, and nothing is read past the end', () => {
  const set = Array.from({ length: 144 }, (_, at) => at)
  expect([...callPeerSet(offer(Date.now(), set), true)!]).toEqual(set)
  expect([...callPeerSet(answer(set), false)!]).toEqual(set)
  expect(callPeerSet(answer([]), false)).toHaveLength(0)
  expect(callPeerSet(answer(set).subarray(0, 1200), false)).toBeUndefined()
  expect(callPeerSet(Uint8Array.from([...fixed(16), ...new Array<number>(40).fill(255)]), true)).toBeUndefined()
})

test('an offer is too old after ten minutes, also the next morning', () => {
  vi.useFakeTimers({ now: 1_900_000_000_000 })
  const minutesAgo = (minutes: number) => isStale(offer(Date.now() - minutes * MINUTE, []))
  expect([-30, 0, 10, 11, 359, 360, 5000].map(minutesAgo)).toEqual([false, false, false, true, true, true, true])
  expect(callOfferAge(Uint8Array.from([...fixed(16), ...new Array<number>(9).fill(200)]))).toBeUndefined()
})

test('the way of sound is marked where a body has room, without making it longer', () => {
  const body = offer(1, [])
  const marked = callMarkProfile(body)
  expect([marked.length, ...marked.subarray(-3)]).toEqual([body.length, 0xa7, 0x58, 2])
  expect([marked, body, Uint8Array.of(0xa7, 0x58, 3), Uint8Array.of(1)].map(callBodyProfile)).toEqual([2, 1, 3, 1])
  for (const full of [Uint8Array.of(0, 0), Uint8Array.of(1, 0, 0, 4)]) expect(() => callMarkProfile(full)).toThrow('no free tail')
})

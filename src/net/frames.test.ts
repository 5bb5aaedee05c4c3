import { describe, expect, test } from 'vitest'
import { nextRequestId, pushFrame, requestFrame } from './frames.ts'

const request = (tag: number, length: number) => {
  const bytes = new Uint8Array(length).fill(0xaa)
  bytes[0] = tag
  return bytes
}

describe('what a relay sees of a request is its size class', () => {
  test.each([
    ['exact fit', 4, 508, 512],
    ['one byte over', 4, 509, 2048],
    ['a file chunk in its wrapper', 34, 59_904, 60_016],
    ['the same length without wrapper', 4, 59_904, 65_519],
    ['the largest', 4, 65_515, 65_519],
    ['beyond every class', 4, 65_516, 65_520],
  ])('%s', (_case, tag, length, padded) => {
    const bytes = requestFrame(7, request(tag, length))
    expect([bytes.length, ...bytes.subarray(0, 5)]).toEqual([padded, 7, 0, 0, 0, tag])
    expect(bytes.subarray(4 + length).every((byte) => byte === 0)).toBe(true)
  })

  test.each([[92, 96], [125, 136], [252, 256], [253, 512]])('a pushed call frame of %i bytes', (length, padded) => {
    expect(pushFrame(1, request(19, length))).toHaveLength(padded)
  })
})

describe('a fetch acknowledges what arrived before it', () => {
  test.each([[22, 32], [9, 33]])('request %i travels as %i', (tag, acked) => {
    expect([...requestFrame(8, request(tag, 60), 0x0106).subarray(4, 9)]).toEqual([acked, 0x06, 0x01, 0xaa, 0xaa])
  })

  test('only where it costs no size class, and never another request', () => {
    expect(requestFrame(8, request(22, 2042), 1)[4]).toBe(32)
    expect(requestFrame(8, request(22, 2043), 1)[4]).toBe(22)
    expect(requestFrame(8, request(34, 60), 1)[4]).toBe(34)
  })
})

test('request ids wrap past zero, which belongs to pushes', () => {
  expect([nextRequestId(1), nextRequestId(0xfffffffe), nextRequestId(0xffffffff)]).toEqual([2, 0xffffffff, 1])
})

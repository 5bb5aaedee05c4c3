/*
 * Checks that a log's root is the same however its leaves arrive, in both hashes, and that the
 * fixed roots of empty logs match the computed ones.
 */
import { beforeAll, expect, test } from 'vitest'
import { hex } from '../../base/bytes.ts'
import { coreInit } from '../../core/index.ts'
import { NO_LEAVES, NO_NOTES } from '../hashes.ts'
import { grow, NO_EDGE, noteHash, plainHash, rootOf, rootWithin } from './log.ts'

beforeAll(() => coreInit())

test('a log that grows leaf by leaf has the root of all its leaves', () => {
  const leaves = Array.from({ length: 11 }, (_, i) => Uint8Array.of(0, ...new Uint8Array(30), i + 1))
  for (const hash of [plainHash(), noteHash()]) {
    // Cuts at 0 and 11 make one of the two calls add nothing; 8 resumes after a whole subtree, 1
    // at an odd size.
    for (const cut of [0, 1, 8, 11]) {
      const edge = grow(hash, grow(hash, NO_EDGE, leaves.slice(0, cut)), leaves.slice(cut))
      expect([edge.size, hex(rootOf(hash, edge))]).toEqual([11, hex(rootWithin(hash, leaves, 32))])
    }
  }
})

test('a network begins with empty logs', () => {
  expect([NO_NOTES, NO_LEAVES].map(hex)).toEqual([noteHash(), plainHash()].map((hash) => hex(rootOf(hash, NO_EDGE))))
})

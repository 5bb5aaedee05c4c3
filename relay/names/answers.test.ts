/*
 * Checks how name answers leave a relay in parts: pages of the owner index, and long lookups
 * fetched piece by piece. A real Store in a temporary folder backs both tests, while the rest of
 * the house is a bare object with just the members the tested path touches. The first test follows
 * a cursor from page to page; the second hands a begun answer to wholeAnswer, which calls back for
 * the remainder.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { hex } from '../../src/base/bytes.ts'
import { coreInit, randomBytes } from '../../src/core/index.ts'
import { readGenesis, wholeAnswer, writeGenesis } from '../../src/registry/index.ts'
import { decode, encode } from '../../src/wire/index.ts'
import { decodeWhole, lookupAnswer, ownersAnswer, query } from '../../src/wire/names/index.ts'
import { recordKey, Store } from '../store.ts'
import { NameAnswers, type AnswersHouse } from './answers.ts'

let folder: string
let store: Store
beforeEach(async () => {
  await coreInit()
  folder = await mkdtemp(join(tmpdir(), 'zelna-owners-'))
  store = await Store.open(folder)
})
afterEach(async () => {
  // The store is closed before its folder is removed from under it.
  await store.close()
  await rm(folder, { recursive: true })
})

test('an owner finds all rows of a bucket, page by page, and never one so small that it tells whose it is', async () => {
  const answers = new NameAnswers({ store, state: { settled: async () => {}, isWhole: true } } as unknown as AnswersHouse)
  const owners = Array.from({ length: 2000 }, () => randomBytes(32))
  await store.commit(owners.map((owner) => ({ key: recordKey('o', owner, randomBytes(32)), value: randomBytes(96) })))
  // Follows one bucket to its end, sending the last row's two hashes, 64 bytes together, as the
  // next cursor. With 371 rows a page, 2000 owners take six pages.
  const read = async (bits: number, prefix: number) => {
    const found: string[] = []
    let after = new Uint8Array(0)
    for (;;) {
      const answer = decode(ownersAnswer, await answers.answer(encode(query, { kind: 'Owners', bits, prefix, after })))
      found.push(...answer.rows.map(({ ownerKeyHash }) => hex(ownerKeyHash)))
      const last = answer.rows.at(-1)
      if (!answer.more || !last) return { found, bits: answer.bits }
      after = new Uint8Array([...last.ownerKeyHash, ...last.mapKey])
    }
  }
  // Reads the first two bytes as one number, high byte first, and compares only its top bits.
  // Sorted hex matches the byte order of the store's keys.
  const within = (bits: number, prefix: number) =>
    owners.filter((owner) => (owner[0]! * 256 + owner[1]!) >>> (16 - bits) === prefix >>> (16 - bits)).map(hex).sort()
  expect(await read(0, 0)).toEqual({ found: owners.map(hex).sort(), bits: 0 })
  expect(await read(2, 0xc000)).toEqual({ found: within(2, 0xc000), bits: 2 })
  // Twelve bits split 2000 owners over 4096 buckets, under one each, so the relay has to widen the
  // bucket.
  const narrow = await read(12, 0xabc0)
  expect(narrow.found).toEqual(within(narrow.bits, 0xabc0))
  expect([narrow.found.length >= 64, narrow.bits < 12]).toEqual([true, true])
})

test('an answer that fits no cell comes in pieces from the relay that began it, and is whole or none', async () => {
  let clock = 0
  // Four records make 66,800 bytes, enough that the beginning must be followed by exactly one
  // piece.
  const profiles = Array.from({ length: 4 }, () => randomBytes(16_700))
  const { block } = readGenesis(writeGenesis({ stations: [{ key: randomBytes(32), voteKey: randomBytes(32), operator: 'a', host: 'a', port: 1, keepMailDays: 30 }], now: 1e9 }))
  const state = { head: { block, certificate: new Uint8Array(0) }, settled: async () => {}, isWhole: true, name: () => undefined, proof: () => ({ bucket: [], path: new Uint8Array(512) }) }
  const answers = new NameAnswers({ store, state, now: () => clock, records: { of: async () => profiles } } as unknown as AnswersHouse)
  const asked = encode(query, { kind: 'Lookup', height: 0, mapKey: randomBytes(32), held: [] })
  const begun = await answers.answer(asked)
  let pieces = 0
  const ask = (next: Uint8Array) => {
    pieces++
    return answers.answer(next)
  }
  expect(decodeWhole(lookupAnswer, await wholeAnswer(asked, begun, ask)).records).toEqual(profiles)
  expect(pieces).toBe(1)
  // One flipped bit in a piece must spoil the whole answer.
  const changed = async (next: Uint8Array) => (await ask(next)).map((byte, i) => (i === 50 ? byte ^ 1 : byte))
  await expect(wholeAnswer(asked, begun, changed)).rejects.toThrow('parts:Id')
  // A minute later another one begins, and this one is let go of.
  clock = 61
  // Other contents give the next answer another id; with the same bytes it would only renew the
  // first one.
  profiles[0]!.fill(0)
  await answers.answer(asked)
  await expect(wholeAnswer(asked, begun, ask)).rejects.toThrow()
  // No relay makes a client fetch more than any answer holds.
  await expect(wholeAnswer(asked, begun.map((byte, i) => (i === 33 ? 1 : byte)), ask)).rejects.toThrow('parts:Size')
})

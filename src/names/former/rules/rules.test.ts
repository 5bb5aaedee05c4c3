/*
 * Checks the rules by round trips: what one function writes, signs or proves, its counterpart has
 * to read back, and a copy with one thing changed has to fail with a named refusal. One registry
 * with four relays is founded at load, after `coreInit`, and shared by the tests. It reads its
 * time through `now`, which the first test moves on by two days. Later tests therefore pass
 * `START` themselves, or take whatever tip the registry has by then.
 */
import { describe, expect, test } from 'vitest'
import { FirstRegistry } from '../../../../test/registry1.ts'
import { gConcat } from '../../../base/bytes.ts'
import { coreInit, ed25519Public, ed25519Sign, randomBytes, sha256 } from '../../../core/index.ts'
import { sealStatement, T0 } from '../../../registry/index.ts'
import { encode } from '../../../wire/index.ts'
import { genesisPin, savePin, walkFrom, type Pin } from './chain.ts'
import { consentTo, readFirst, readTarget, writeFirst } from './codes.ts'
import { SET, walk } from './layouts.ts'
import { contextOf, isProven, noteOf, ownCommitments, ownNote, proveOpenly, PURPOSE } from './notes.ts'
import { placesFor } from './relays.ts'
import { checkSet, readTiles, tellTiles } from './sets.ts'
import { rootOver } from './trees.ts'

/**
 * Months count from zero, so 11 is December. Divided by 1000 because the rules count in Unix
 * seconds.
 */
const START = Date.UTC(2026, 11, 24) / 1000
let now = START
await coreInit()
const registry = new FirstRegistry(() => now)
for (let i = 0; i < 4; i++) registry.join()
registry.found()

test('a release leads over signed steps, and over none that somebody changed', () => {
  const { genesis, signer } = registry
  const first = genesisPin(genesis)
  const pins: Pin[] = [1, 2].map((day) => {
    // The clock has to move before `tip` is read, so that each pin belongs to its own day.
    now = START + day * 86_400
    return registry.tip
  })
  const steps = pins.map((pin) => ({ step: savePin(pin), signatures: [ed25519Sign(signer, ed25519Public(signer), sealStatement(pin.id))] }))
  // `start` is given apart from the steps, so that a file can claim a beginning that its steps do
  // not have.
  const file = (start: Uint8Array, some: typeof steps) =>
    encode(walk, { magic: undefined, version: undefined, net: 1, genesis: sha256(genesis), start, steps: some })
  // Two files joined end to end: the second starts at the block where the first one stops.
  expect(walkFrom(genesis, gConcat(file(first.id, steps.slice(0, 1)), file(pins[0]!.id, steps.slice(1))), now).id).toEqual(pins[1]!.id)
  // Flips the lowest bit of the first byte only; the steps themselves stay as they were.
  const changed = steps.map(({ step, signatures: [signature] }) => ({ step, signatures: [signature!.map((byte, i) => (i ? byte : byte ^ 1))] }))
  expect(() => walkFrom(genesis, file(first.id, changed), now)).toThrow('Signature')
  expect(() => walkFrom(genesis, file(pins[0]!.id, steps), now)).toThrow('Start')
})

describe('a code', () => {
  const secret = randomBytes(32)
  // The last case leaves the first four characters alone, because the kind has a 1 of its own.
  test.each([
    ['with lines and blanks', (code: string) => code.replace(/(.{6})/g, '$1- ')],
    ['in small letters', (code: string) => code.toLowerCase()],
    ['with letters that look alike', (code: string) => code.slice(0, 4) + code.slice(4).replace(/0/g, 'O').replace(/1/g, 'l')],
  ])('is the same %s', (_how, typed) => {
    expect(readFirst(typed(writeFirst('ZV1M', { key: secret })))).toEqual({ kind: 'ZV1M', key: secret })
  })
  test('of a server counts for the domain that it agreed to serve, and for as long', () => {
    const [seed, shop, other] = [randomBytes(32), randomBytes(32), randomBytes(32)]
    // `notAfter` counts from `T0`, so this one ends at START + 3600. That second itself is already
    // too late, as `readTarget` refuses when the end is equal to `now`.
    const [key, port, notAfter] = [ed25519Public(seed), 443, START - T0 + 3600]
    const code = writeFirst('ZS1P', { key, port, notAfter, consent: ed25519Sign(seed, key, consentTo(shop, port, notAfter)) })
    expect(readTarget(code, shop, START)).toMatchObject({ key, port, weight: 10, prio: 1 })
    expect(() => readTarget(code, other, START)).toThrow('Consent')
    expect(() => readTarget(code, shop, START + 3600)).toThrow('Consent')
  })
  test('of another network is refused, and known there', () => {
    const code = writeFirst('ZV1R', { commitment: secret }, 0)
    expect(() => readFirst(code)).toThrow('Net')
    expect(readFirst(code, 0).kind).toBe('ZV1R')
  })
})

describe('a voucher', () => {
  const notes = Array.from({ length: 300 }, () => randomBytes(32))
  const note = noteOf(randomBytes(32), randomBytes(32))
  // Has to be put in before `rootOver` runs below. With 256 leaves to a tile, 270 is leaf 14 of
  // the second tile, which holds just 44.
  notes[270] = note.commitment
  const statement = { root: rootOver(notes), height: 7, nullifier: note.nullifier, context: contextOf(PURPOSE.refresh, randomBytes(32)) }

  test('is spent for one purpose alone, and only where it is listed', () => {
    const proof = proveOpenly(statement, note, notes)
    expect(isProven(statement, proof)).toBe(true)
    // The context is only in the binding, so this fails there although note and path still fit.
    expect(isProven({ ...statement, context: contextOf(PURPOSE.refresh, randomBytes(32)) }, proof)).toBe(false)
    expect(isProven({ ...statement, nullifier: randomBytes(32) }, proof)).toBe(false)
    expect(() => proveOpenly(statement, noteOf(randomBytes(32), randomBytes(32)), notes)).toThrow('NotListed')
  })
  test('of one’s own is found by its number, without its secrets', () => {
    const master = randomBytes(32)
    expect(ownCommitments(master, 5, 2)).toEqual([ownNote(master, 5).commitment, ownNote(master, 6).commitment])
    // The nullifier comes from `nk` alone: another `rk` changes the commitment, but not what a
    // spend leaves behind.
    expect(noteOf(note.nk, randomBytes(32)).nullifier).toEqual(note.nullifier)
  })
  test('stands in lists that are read whole: no tile, and no end, can be left out or changed', () => {
    // A copy with another head for `notes`; the registry's own tip stays unchanged.
    const pin = { ...registry.tip, facts: { ...registry.tip.facts, notes: { size: 300, root: statement.root } } }
    // Four tiles are asked for, but 300 leaves fill only two: 8192 and 1408 bytes.
    const answer = tellTiles(pin.id, SET.notes, notes, 0, 4)
    const { leaves, tiles } = readTiles(pin, SET.notes, 0, answer)
    expect([tiles, leaves]).toEqual([2, gConcat(...notes)])
    checkSet(pin, SET.notes, leaves)
    // One leaf short is 9568 bytes instead of 9600, so the length gives it away before any
    // hashing.
    expect(() => checkSet(pin, SET.notes, leaves.subarray(32))).toThrow('Root')
    expect(() => readTiles(pin, SET.notes, 1, answer)).toThrow('Range')
    expect(() => readTiles({ ...pin, id: randomBytes(32) }, SET.notes, 0, answer)).toThrow('Mismatch')
    expect(() => readTiles(pin, SET.notes, 0, answer.map((byte, i) => (i === 99 ? byte ^ 1 : byte)))).toThrow('BadProof')
  })
})

test('a client reads the same relays of a long list again and again, and another client others', () => {
  const [root, mine] = [randomBytes(32), randomBytes(32)]
  const places = placesFor(mine, root, 1000)
  expect(places).toHaveLength(16)
  expect(placesFor(mine, root, 1000)).toEqual(places)
  expect(placesFor(randomBytes(32), root, 1000)).not.toEqual(places)
  // Up to 16 rows are all read, whatever the secret.
  expect(placesFor(mine, root, 5)).toEqual([0, 1, 2, 3, 4])
})

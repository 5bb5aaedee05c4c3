import { beforeEach, expect, test } from 'vitest'
import { gConcat, unhex } from '../base/bytes.ts'
import { state } from '../state/state.ts'
import type { GroupRecord } from '../state/types.ts'
import { gApply, gCapWiped, gEnsure, groupInvites, myGroups } from './chain.ts'
import { gParseEvent, gSignEvent, gSignGenesis } from './events.ts'
import { nameBytes, OP_GENESIS, OP_RENAME, OP_WIPE } from './layout.ts'
import { be, freshGroup, next, say, signer, type Signer } from './people.fixture.ts'

let g: GroupRecord
let creator: Signer
beforeEach(async () => ({ g, creator } = await freshGroup()))

const rename = (name: string) => next(g, OP_RENAME, nameBytes(name))

test('a chain grows event by event, in its order, and only by its creator', () => {
  const [one, other] = [rename('one'), rename('other')]
  const three = next(g, OP_RENAME, nameBytes('three'), 3)
  expect(gApply(g, three)).toBe('buffer')
  expect([gApply(g, one), gApply(g, one), gApply(g, other), g.name]).toEqual(['applied', 'noop', 'fork', 'one'])
  expect(gApply(g, next(g, OP_RENAME, nameBytes('x'), 2, '00'.repeat(32)))).toBe('fork')
  expect(gApply(g, next(g, OP_WIPE, Uint8Array.of(1)))).toBe('invalid')
  expect(gApply(g, next(g, 9, new Uint8Array(100)))).toBe('applied')

  const forged = rename('forged')
  expect(gApply(g, { ...forged, sig: new Uint8Array(64) })).toBe('invalid')
  be(signer())
  expect(gApply(g, rename('mine'))).toBe('invalid')
  expect([g.headSeq, g.log.length, g.headHash]).toEqual([2, 3, g.log[2]!.hash])
})

test('a group belongs to whom its id names', () => {
  const { wire } = g.log[0]!
  const genesis = gParseEvent(unhex(wire))!
  expect(gApply(g, genesis)).toBe('noop')
  const renamed = gConcat(genesis.payload.subarray(0, 32), nameBytes('Other'))
  expect(gApply(g, gParseEvent(gSignEvent(genesis.gid, OP_GENESIS, 0, genesis.prev, renamed).wire)!)).toBe('fork')

  const blank = { ...g, creator: null, log: [], headSeq: -1, headHash: '' }
  expect(gApply(blank, { ...next(g, OP_WIPE, new Uint8Array(0)), sig: new Uint8Array(64) })).toBe('buffer')
  be(signer())
  expect(gApply(blank, gParseEvent(gSignEvent(genesis.gid, OP_GENESIS, 0, genesis.prev, genesis.payload).wire)!)).toBe('invalid')
  expect(gApply(blank, gParseEvent(gSignGenesis('x').wire)!)).toBe('invalid')
  expect(gApply(blank, genesis)).toBe('applied')
})

test('a chain of 512 events is full', () => {
  while (g.log.length < 512) expect(gApply(g, rename(''), true)).toBe('applied')
  expect([say(g, OP_RENAME, nameBytes('x')), g.headSeq]).toEqual(['invalid', 511])
})

test('dissolved groups and those beyond 128 get no record', () => {
  state.groupWiped['ab'] = 1
  expect(gEnsure('ab')).toBeUndefined()
  for (let i = 1; i < 128; i++) expect(gEnsure(`g${i}`)).toBeDefined()
  expect([gEnsure('new'), gEnsure(g.id)]).toEqual([undefined, g])
  for (let i = 0; i < 256; i++) state.groupWiped[`w${i}`] = i
  gCapWiped()
  expect([Object.keys(state.groupWiped).length, state.groupWiped['ab']]).toEqual([256, undefined])
})

test('a group is mine, or offered to me, while I am on its roster', () => {
  expect([myGroups(), groupInvites()]).toEqual([[], []])
  g.myRole = 'creator'
  expect(myGroups()).toEqual([g])
  g.myRole = 'invited'
  expect([myGroups(), groupInvites()]).toEqual([[], [g]])
  g.roster = []
  expect(groupInvites()).toEqual([])
  expect(g.creator).toBe(creator.key)
})

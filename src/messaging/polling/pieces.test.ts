import { beforeEach, expect, test } from 'vitest'
import type { EnvelopeList } from '../../core/index.ts'
import { clearState, state } from '../../state/state.ts'
import { pieceIn, pieceMissed, pieceOf, planPieces, pieceKey } from './pieces.ts'
import { fillWindow, packStripes, prepScan, type PollBin, type WindowPlan } from './plan.ts'

const ANNA = 'a'.repeat(64)
const FRAME = Uint8Array.from({ length: 50 }, (_, i) => i)
beforeEach(() => {
  clearState()
  state.contacts[ANNA] = { name: '', lastSeen: 0, unread: 0, messages: [], sign: new Uint8Array(32) }
  state.sessions[ANNA] = new Uint8Array(1)
})

/** One tick's requests, and what they ask for in pieces. */
function tick(turn: number): { plan: WindowPlan; asked: PollBin['piece'][] } {
  const plan = prepScan(ANNA, 6)!
  fillWindow(plan, true, () => false)
  const bins = packStripes([plan], 3, true)
  planPieces([plan], bins, turn, new Set())
  return { plan, asked: bins.flatMap((bin) => bin.piece ?? []) }
}
const reply = (index: number, tag = 'one'): EnvelopeList => ({
  piece_tag: tag, piece_n: 5, piece_idx: index, piece_bytes: FRAME.subarray(index * 10, index * 10 + 10),
}) as EnvelopeList

test('a frame too big for a reply comes whole from pieces of several ticks', () => {
  expect(pieceOf(tick(0).plan, 3)).toBeDefined()
  let whole: Uint8Array | undefined
  for (let turn = 1; turn < 5 && !whole; turn++) {
    const { plan, asked } = tick(turn)
    for (const { counter, index } of asked as { counter: number; index: number }[]) whole ??= pieceIn(plan, counter, reply(index))
  }
  expect(whole).toEqual(FRAME)
  expect(pieceOf(tick(0).plan, 3)).toBeUndefined() // A late piece starts nothing.
})

test('pieces of another envelope never mix, and a frame that is gone is given up', () => {
  const { plan } = tick(0)
  pieceOf(plan, 4)
  for (const index of [0, 1, 2, 3]) pieceIn(plan, 4, reply(index))
  expect(pieceIn(plan, 4, reply(4, 'two'))).toBeUndefined()
  expect(tick(1).asked.length).toBeGreaterThan(0)
  for (let i = 0; i < 12; i++) pieceMissed(pieceKey(ANNA, plan.sd, 4))
  expect(tick(2).asked).toEqual([])
})
